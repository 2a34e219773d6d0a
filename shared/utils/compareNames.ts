/**
 * Creates a function that sorts names as people do: "file2" before "file10". Without a language, the system's rules
 * apply.
 */
export const createNameOrder = (language?: string): ((one: string, other: string) => number) =>
  new Intl.Collator(language, { numeric: true, sensitivity: 'accent' }).compare

let usual: ReturnType<typeof createNameOrder> | undefined
/** Compares names for sorting. The collator is created on first use: it takes 9 ms, and the start needs none. */
export const compareNames = (one: string, other: string): number => (usual ??= createNameOrder())(one, other)
