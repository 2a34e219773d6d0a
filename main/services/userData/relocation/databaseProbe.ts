import Database from 'better-sqlite3'
import { workerData } from 'node:worker_threads'

/** Makes a database as the program will need it. In a thread of its own: a server may take its time. */
const database = new Database(workerData as string)
database.pragma('journal_mode = WAL')
database.exec('CREATE TABLE probe (content); INSERT INTO probe VALUES (1)')
database.close()
