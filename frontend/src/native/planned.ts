// Commands and events that the page already uses and whose native side is still to come, in the
// form of contract.ts. What stands there replaces what stands here.

export interface PlannedCommands {}

export interface PlannedEvents {}

export const plannedArgumentNames: { [C in keyof PlannedCommands]: readonly string[] } = {};
