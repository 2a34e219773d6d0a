import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'
import { serve } from '@hono/node-server'

const VERSION = 'v24.1.0'

/**
 * A place from which mise gets a Node.js of a few bytes, and a registry of packages, by the programs that they bring.
 * Installing one takes a moment, and only writes that program.
 */
export async function startNodeMirror(folder: string, packages: Readonly<Record<string, string>>) {
  const log = path.join(folder, 'npm.log')
  const name = `node-${VERSION}-linux-${process.arch}`
  const program = (file: string, text: string) => {
    mkdirSync(path.dirname(path.join(folder, name, file)), { recursive: true })
    writeFileSync(path.join(folder, name, file), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  }
  program('bin/npm', '') // mise puts its own in place, which runs the script below.
  program('bin/node', `[ -f "$1" ] && exec sh "$@"; echo ${VERSION}`)
  const programs = Object.entries(packages).map(([of, program]) => `${of}@*) program=${program};;`)
  program(
    'lib/node_modules/npm/bin/npm-cli.js',
    `[ "$1" = install ] || exit 0
    echo "$3" >> '${log}'; sleep 0.2
    case "$3" in ${programs.join(' ')} esac
    mkdir -p "$5/bin"; printf '#!/bin/sh\\necho %s' "$3" > "$5/bin/$program"; chmod +x "$5/bin/$program"`,
  )
  const archive = path.join(folder, 'node.tar.gz')
  await askProgram('tar', ['czf', archive, '-C', folder, name])
  const sum = createHash('sha256').update(readFileSync(archive)).digest('hex')
  const releases = [{ version: VERSION, date: '2026-01-01', files: [`linux-${process.arch}`], lts: 'Any' }]
  const answers: Record<string, () => string | Buffer<ArrayBuffer>> = {
    '/index.json': () => JSON.stringify(releases),
    [`/${VERSION}/${name}.tar.gz`]: () => readFileSync(archive),
    [`/${VERSION}/SHASUMS256.txt`]: () => `${sum}  ${name}.tar.gz\n`,
  }
  for (const of of Object.keys(packages)) answers[`/${of}`] = () => describePackage(of)

  const fetch = (request: Request): Response => {
    const answer = answers[decodeURIComponent(new URL(request.url).pathname)]
    return new Response(answer?.(), { status: answer ? 200 : 404 })
  }
  const { promise, resolve } = Promise.withResolvers<number>()
  const server = serve({ fetch, hostname: '127.0.0.1', port: 0 }, ({ port }) => resolve(port))
  return {
    url: `http://127.0.0.1:${await promise}`,
    /** The packages that were installed, in their order. */
    installed: () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []),
    /** From now on the archive isn't the one whose sum is published. */
    damage: () => writeFileSync(archive, 'x', { flag: 'a' }),
    stop: () => server.close(),
  }
}

/** Without dates, as mirrors answer. */
function describePackage(name: string): string {
  const version = { name, version: '1.0.0', dist: { tarball: 'http://127.0.0.1/none.tgz' } }
  return JSON.stringify({ name, 'dist-tags': { latest: '1.0.0' }, versions: { '1.0.0': version } })
}
