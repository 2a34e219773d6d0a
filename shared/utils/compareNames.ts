/** As people order names: "file2" before "file10". Without a language: as it is done where the program runs. */
export const createNameOrder = (language?: string): ((one: string, other: string) => number) =>
  new Intl.Collator(language, { numeric: true, sensitivity: 'accent' }).compare

export const compareNames = createNameOrder()
