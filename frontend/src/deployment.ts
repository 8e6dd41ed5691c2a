/** Where the vendor's services stand, as in the native side's own list of addresses. */
export const deployment = {
  relays: ["https://relay.korvel.example", "https://relay-2.korvel.example"],
  /** Routes may lie on these domains and below them. */
  serviceDomains: ["korvel.example"],
  website: "https://www.korvel.example",
  /** The route of the development mode when its own catalog is missing. */
  developmentRelay: "http://127.0.0.1:8787",
  developmentHosts: ["localhost", "127.0.0.1"],
} as const;
