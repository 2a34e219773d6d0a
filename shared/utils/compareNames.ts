/** As people order names: "file2" before "file10". */
export const { compare: compareNames } = new Intl.Collator(undefined, {
  numeric: true,
  sensitivity: 'accent',
})
