/** The value of a JSON text, or nothing when it is none. */
export function parseJSON(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined // What isn't JSON is an answer here, not a failure.
  }
}

/** For texts that may be JSON or just a text. */
export function parseJSONOrText(text: string): unknown {
  const value = parseJSON(text)
  return value === undefined ? text : value
}
