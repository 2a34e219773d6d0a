/** Runs in a page that sees the stores of the previous generation. What it answers is asked for by `exportStores.ts`. */

/** So long may a portion take: the person wants to see it go on. */
const PORTION_MS = 250
const PORTION_RECORDS = 2000
/** More would be too much for a page to hand over at once. */
const PORTION_CHARACTERS = 4 * 1024 * 1024

let portions

/**
 * Prepares `nextPortion` and answers how many records the tables hold, and why others can't be read: by a table, or by
 * the name of a database, which may be the one.
 */
globalThis.openTables = async (wanted) => {
  const failures = {}
  const database = await findDatabase(failures)
  const counts = {}
  for (const table of database?.objectStoreNames ?? []) {
    if (!wanted.includes(wordFor(table))) continue
    try {
      counts[table] = await ask(database.transaction(table).objectStore(table).count())
    } catch (error) {
      failures[wordFor(table)] = String(error)
    }
  }
  portions = readTables(database, Object.keys(counts))
  return { total: Object.values(counts).reduce((sum, count) => sum + count, 0), failures }
}

/**
 * `{ table, records, unreadable, failure }`: JSON texts, the keys of those that can't be had any more, and why the rest of
 * the table can't. Null: that was all.
 */
globalThis.nextPortion = async () => (await portions.next()).value ?? null

/** What the table with the quick phrases for all assistants was called nobody knows. */
const wordFor = (table) => (/phrase/i.test(table) ? 'phrases' : table)

/** Nobody needs to know its name: it is the one that has topics. */
async function findDatabase(failures) {
  let names = []
  try {
    names = (await indexedDB.databases()).map(({ name }) => name)
  } catch (error) {
    failures['all databases'] = String(error)
  }
  for (const name of names) {
    try {
      const database = await ask(indexedDB.open(name))
      if (database.objectStoreNames.contains('topics')) return database
      database.close()
    } catch (error) {
      failures[name] = String(error)
    }
  }
}

async function* readTables(database, tables) {
  for (const table of tables) {
    try {
      yield* readTable(database, table)
    } catch (error) {
      yield { table: wordFor(table), records: [], unreadable: [], failure: String(error) }
    }
  }
}

async function* readTable(database, table) {
  const store = () => database.transaction(table).objectStore(table)
  let count = 10
  for (let after = null; ;) {
    const start = performance.now()
    const portion = { table: wordFor(table), records: [], unreadable: [] }
    const keys = await ask(store().getAllKeys(after, count))
    const records = keys.length > 0 ? await readAll(store, keys) : []
    for (const [i, key] of keys.entries()) {
      const text = toJson(records[i])
      if (text === undefined) portion.unreadable.push(String(key))
      else portion.records.push(text)
    }
    yield portion
    if (keys.length < count) break
    after = IDBKeyRange.lowerBound(keys.at(-1), true)
    // Some tables hold words, others whole books, and some computers are busy.
    const size = portion.records.reduce((sum, text) => sum + text.length, 1)
    const speed = Math.min(PORTION_MS / (performance.now() - start), PORTION_CHARACTERS / size)
    count = Math.max(1, Math.min(PORTION_RECORDS, Math.floor(count * speed)))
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
