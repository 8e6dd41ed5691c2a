// Written by the build from the commands' registration in C++: change it there.

export interface Commands {
}

export interface Events {
}

export const argumentNames: { [C in keyof Commands]: readonly string[] } = {
};
