/** The addresses that the page itself needs; src/deployment.h names the same domains. */
export const deployment = {
  relays: ["https://relay.korvel-service.example", "https://relay-2.korvel-service.example"],
  /** Routes may lie on these domains and below them. */
  serviceDomains: ["korvel-service.example"],
  website: "https://www.korvel.example",
  skillHub: "https://skills.test",
  /** The route of the development mode when its own catalog is missing. */
  developmentRelay: "http://127.0.0.1:8787",
  developmentHosts: ["localhost", "127.0.0.1"],
} as const;
