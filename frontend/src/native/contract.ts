// Written by the build from the commands' registration in C++: change it there.

export interface Commands {
  network_route_is_dev: { arguments: Record<never, never>; result: boolean };
}

export interface Events {}

export const argumentNames: { [C in keyof Commands]: readonly string[] } = {
  network_route_is_dev: [],
};
