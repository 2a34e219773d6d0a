import { runProgram } from './runProgram.ts'

/** Packs a folder of `parent`. Nobody's name is in it, and it is as small as the updater can still read. */
export function packArchive(parent: string, folder: string, archive: string): void {
  const compress = 'zstd -19 --long=27 -T0 --quiet'
  const owner = ['--owner=0', '--group=0', '--numeric-owner', '--sort=name']
  runProgram('tar', [...owner, `--use-compress-program=${compress}`, '-cf', archive, '-C', parent, folder])
}
