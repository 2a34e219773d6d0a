/** As people order names: "file2" before "file10". Without a language: as it is done where the program runs. */
export const createNameOrder = (language?: string): ((one: string, other: string) => number) =>
  new Intl.Collator(language, { numeric: true, sensitivity: 'accent' }).compare

let usual: ReturnType<typeof createNameOrder> | undefined
/** Made when it is first used: it takes 9 ms, and the start needs none. */
export const compareNames = (one: string, other: string): number => (usual ??= createNameOrder())(one, other)
