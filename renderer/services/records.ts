/** `Object.keys` and `Object.values`, typed after the record. */
export const objectKeys = <Fields extends object>(record: Fields): (keyof Fields & string)[] =>
  Object.keys(record) as (keyof Fields & string)[]

export const objectValues = <Fields extends object>(record: Fields): Fields[keyof Fields][] =>
  Object.values(record)
