import { getCACertificates } from 'node:tls'

/** Some systems think for half a second about each of their stores. */
const known = new Set(getCACertificates('default'))
const missing = new Set(getCACertificates('system').filter((certificate) => !known.has(certificate)))
process.stdout.write(JSON.stringify([...missing]))
