import { domains } from "./native/contract";

/** The addresses that the page itself needs, on the domains that src/deployment.h names. */
export const deployment = {
  serviceOrigins: [`https://relay.${domains.service}`, `https://relay-2.${domains.service}`],
  /**
   * A published network route must be on one of these domains or their subdomains, or have a public IPv4
   * address.
   */
  serviceDomains: [domains.service],
  website: `https://www.${domains.product}`,
  skillHub: `https://${domains.skillHub}`,
  /**
   * The address of Korvel's service in development mode, for when the list of network routes can't be read.
   */
  developmentOrigin: "http://127.0.0.1:8787",
  developmentHosts: ["localhost", "127.0.0.1"],
} as const;
