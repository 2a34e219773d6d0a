/**
 * Milliseconds between two drawings of a text that grows. One of a thousand pages takes long to draw, and the window must
 * have time for everything else.
 */
export const drawIntervalOf = (characters: number): number => characters / 20_000
