/** The last part of a path of any system; that of "C:\Letters\" is "Letters". */
export const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path
