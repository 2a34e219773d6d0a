/** Parses JSON; undefined for invalid JSON. */
export function parseJSON(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined // What isn't JSON is an answer here, not a failure.
  }
}

/** Parses a text that may be JSON; any other text is returned itself. */
export function parseJSONOrText(text: string): unknown {
  const value = parseJSON(text)
  return value === undefined ? text : value
}
