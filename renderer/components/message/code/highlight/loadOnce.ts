/** Loads once for each name, and again after a failure. */
export function loadOnce<Value>(
  loads: Map<string, Promise<Value>>,
  name: string,
  load: () => Promise<Value>,
): Promise<Value> {
  const known = loads.get(name)
  if (known) return known
  const loading = load()
  loads.set(name, loading)
  loading.catch(() => loads.delete(name)) // Whoever asked hears of it.
  return loading
}
