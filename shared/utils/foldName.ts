/** For comparing names of files with typed ones: macOS stores letters and their accents apart, keyboards write them as one. */
export const foldName = (name: string): string => name.normalize().toLowerCase()
