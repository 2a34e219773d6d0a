/** The translation key of a fixed id; an id without one stands for itself. */
export const getLabelKey = (keys: Readonly<Record<string, string>>, id: string, fallback = id): string =>
  Object.hasOwn(keys, id) ? keys[id]! : fallback
