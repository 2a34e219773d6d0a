/** Runs in a page that sees the stores of the previous generation. What it answers is asked for by `exportStores.ts`. */

/** Little enough that the person sees it go on. */
const PORTION_RECORDS = 2000
const PORTION_CHARACTERS = 1024 * 1024

let portions

/** Prepares `nextPortion` and answers how many records the tables hold. */
globalThis.openTables = async (wanted) => {
  const database = await findDatabase()
  const tables = wanted.filter((table) => database?.objectStoreNames.contains(table))
  portions = readTables(database, tables)
  const counts = tables.map((table) => ask(database.transaction(table).objectStore(table).count()))
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0)
}

/** `{ table, records, unreadable }`: JSON texts, and the keys of those that can't be had any more. Null: that was all. */
globalThis.nextPortion = async () => (await portions.next()).value ?? null

/** Nobody needs to know its name: it is the one that has topics. */
async function findDatabase() {
  for (const { name } of await indexedDB.databases()) {
    const database = await ask(indexedDB.open(name))
    if (database.objectStoreNames.contains('topics')) return database
    database.close()
  }
}

async function* readTables(database, tables) {
  for (const table of tables) {
    const store = () => database.transaction(table).objectStore(table)
    let portion = { table, records: [], unreadable: [] }
    let size = 0
    let keys = await ask(store().getAllKeys(null, 100))
    while (keys.length > 0) {
      const records = await readAll(store, keys)
      let length = 1
      for (const [i, key] of keys.entries()) {
        const text = toJson(records[i])
        if (text === undefined) portion.unreadable.push(String(key))
        else portion.records.push(text)
        length += text?.length ?? 0
      }
      size += length
      if (size > PORTION_CHARACTERS || portion.records.length >= PORTION_RECORDS) {
        yield portion
        portion = { table, records: [], unreadable: [] }
        size = 0
      }
      // Some tables hold words, others whole books.
      const fitting = Math.floor((keys.length * PORTION_CHARACTERS) / length)
      const count = Math.max(1, Math.min(PORTION_RECORDS, fitting))
      keys = await ask(store().getAllKeys(IDBKeyRange.lowerBound(keys.at(-1), true), count))
    }
    yield portion
  }
}

/** One bad record fails the whole question, so then each is asked for by itself. */
async function readAll(store, keys) {
  try {
    return await ask(store().getAll(IDBKeyRange.bound(keys[0], keys.at(-1))))
  } catch {
    return Promise.all(keys.map((key) => ask(store().get(key)).catch(() => undefined)))
  }
}

function toJson(record) {
  try {
    return JSON.stringify(record)
  } catch {
    return undefined // It holds itself, or a number that JSON doesn't know.
  }
}

const ask = (request) =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
