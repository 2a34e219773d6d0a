import { closeSync, globSync, openSync, readSync } from 'node:fs'
import path from 'node:path'

import { runProgram } from './runProgram.ts'

const { WINDOWS_CERTIFICATE: certificate, WINDOWS_CERTIFICATE_PASSWORD: password = '' } = process.env

/** Without a bought certificate Windows warns of an unknown publisher. */
export const isSigning = Boolean(certificate)

export function signProgram(file: string): void {
  if (!certificate) return
  const signed = `${file}.signed`
  runProgram('osslsigncode', ['sign', '-pkcs12', certificate, '-pass', password, '-in', file, '-out', signed])
  runProgram('mv', [signed, file])
}

/** Many computers load no library of unknown makers. What has a maker's signature keeps it. */
export function signAll(folder: string): void {
  if (!isSigning) return
  const files = globSync('**/*.{exe,dll,node}', { cwd: folder }).map((file) => path.join(folder, file))
  for (const file of files.filter((one) => !isSigned(one))) signProgram(file)
}

/** The size of the signature stands in the header, at this place for 64 bits. */
function isSigned(file: string): boolean {
  const header = Buffer.alloc(4096)
  const opened = openSync(file, 'r')
  readSync(opened, header)
  closeSync(opened)
  return header.readUInt32LE(header.readUInt32LE(60) + 172) !== 0
}

// The setup is made by a program that has its uninstaller signed in between: `node sign.ts FILE`.
if (import.meta.main) signProgram(process.argv[2]!)
