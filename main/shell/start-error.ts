/** A start that can't go on, told in a sentence that says what helps. */
export class StartError extends Error {}
