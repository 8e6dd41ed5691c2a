import { domains } from "./native/contract";

/** The addresses that the page itself needs, on the domains that src/deployment.h names. */
export const deployment = {
  relays: [`https://relay.${domains.service}`, `https://relay-2.${domains.service}`],
  /** Routes may lie on these domains and below them. */
  serviceDomains: [domains.service],
  website: `https://www.${domains.product}`,
  skillHub: `https://${domains.skillHub}`,
  /** The route of the development mode when its own catalog is missing. */
  developmentRelay: "http://127.0.0.1:8787",
  developmentHosts: ["localhost", "127.0.0.1"],
} as const;
