import { domains } from "./native/contract";

/** The addresses that the page itself needs, on the domains that src/deployment.h names. */
export const deployment = {
  serviceOrigins: [`https://relay.${domains.service}`, `https://relay-2.${domains.service}`],
  /** Network routes may be on these domains and on their subdomains. */
  serviceDomains: [domains.service],
  website: `https://www.${domains.product}`,
  skillHub: `https://${domains.skillHub}`,
  /** The network route of the development mode if the list of routes can't be read. */
  developmentOrigin: "http://127.0.0.1:8787",
  developmentHosts: ["localhost", "127.0.0.1"],
} as const;
