import { getCACertificates } from 'node:tls'
import { parentPort } from 'node:worker_threads'

/** Some systems think for half a second about each of their stores. */
parentPort!.postMessage(getCACertificates('system'))
