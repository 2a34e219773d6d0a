import { askProgram } from '@runtime/desktop/askProgram'

import { findExecutableInEnv } from '../../services/environment/executables'

/** Settings of git that name a program, which it runs although it is only to look. */
const PROGRAMS = String.raw`^(core\.fsmonitor|diff\.(external|.*\.(command|textconv))|filter\..*\.(clean|process)|gpg\.(.*\.)?program)$`

/**
 * Which of them a repository sets for itself. One that somebody has sent would run a stranger's program when an agent
 * asks for its state. What the person has set for all repositories is their own.
 */
export async function findRepositoryPrograms(workspace: string): Promise<string[]> {
  try {
    const found = await askProgram((await findExecutableInEnv('git')) ?? 'git', [
      '-C',
      workspace,
      'config',
      '--show-scope',
      '--get-regexp',
      PROGRAMS,
    ])
    return found.split('\n').flatMap((line) => {
      const [, name, value] = /^(?:local|worktree)\t(\S+) ?(.*)$/.exec(line) ?? []
      return name && !/^(?:true|false|)$/.test(value ?? '') ? name : []
    })
  } catch {
    return [] // There are none, or there is no repository, or no git.
  }
}
