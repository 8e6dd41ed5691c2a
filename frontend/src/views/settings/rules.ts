/** Returns the name without white space at its ends and without repeated white space inside. */
export const teamName = (typed: string) => typed.trim().replace(/\s+/g, " ");
