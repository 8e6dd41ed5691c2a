import { app } from "./zh/app";

export const zh = { ...app } as const;
