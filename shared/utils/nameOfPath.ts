/** Last segment of a path of any system; for "C:\Letters\" it is "Letters". */
export const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path
