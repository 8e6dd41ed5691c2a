/** Blanks at the ends and runs of them inside say nothing. */
export const teamName = (typed: string) => typed.trim().replace(/\s+/g, " ");
