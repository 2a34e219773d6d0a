import type { Agent } from '@shared/data/agent'

import { application } from '../../core/application'
import type { Environment } from '../../services/environment/binaries'
import { findGitBash } from '../../services/environment/gitBash'
import { getShellEnv } from '../../services/environment/shellEnvironment'
import type { ModelRoute } from './modelRoute'

/** What the agent's program and all that it starts find in their environment. */
export async function buildChildEnvironment(agent: Agent, route: ModelRoute): Promise<Environment> {
  const [shell, gitBash] = await Promise.all([getShellEnv(), findGitBash()])
  const isOwnAccount = route.branch === 'external-cli'
  return withLocalBypass({
    ...(isOwnAccount ? shell : withoutForeignAccounts(shell)),
    ...BEHAVIOUR,
    ...addGitSetting(shell, 'diff.submodule', 'short'),
    RIPGREP_CONFIG_PATH: application.getPath('feature.agents.ripgrep.file'),
    // Where commands run on Windows. The person's own choice of it went with the other variables of the program.
    ...(gitBash && { CLAUDE_CODE_GIT_BASH_PATH: gitBash }),
    // The person's own settings and sign-in stay out of it; with their own account the program looks for them.
    ...(!isOwnAccount && { CLAUDE_CONFIG_DIR: application.getPath('feature.agents.claude.root') }),
    ...agent.configuration?.env_vars,
    ...route.env,
  })
}

const BEHAVIOUR: Environment = {
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  CLAUDE_CODE_DISABLE_EXPERIMENTAL_BETAS: '1',
  // Tells when work in the background is over.
  CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS: '1',
  // Whoever only asks git for the state of a repository writes nothing into it, and so runs none of its hooks.
  GIT_OPTIONAL_LOCKS: '0',
  // Nor does it fetch what was left out of a history: the repository says by which program.
  GIT_NO_LAZY_FETCH: '1',
  // By this list of folders "cd" would lead elsewhere than into the folder that it names.
  CDPATH: '',
  // Our tools are offered at once, not after a search for them.
  ENABLE_TOOL_SEARCH: 'false',
}

/**
 * For "diff.submodule": to show what is new in the repositories within another one, git would run in each folder that
 * once was one, by its settings.
 */
function addGitSetting(shell: Environment, name: string, value: string): Environment {
  const count = Number(shell.GIT_CONFIG_COUNT) || 0
  const setting = { [`GIT_CONFIG_KEY_${count}`]: name, [`GIT_CONFIG_VALUE_${count}`]: value }
  return { GIT_CONFIG_COUNT: String(count + 1), ...setting }
}

/** A key that the person exported for one service must not reach another. */
const withoutForeignAccounts = (shell: Environment): Environment =>
  Object.fromEntries(Object.entries(shell).filter(([name]) => !/^(?:ANTHROPIC|CLAUDE)_/i.test(name)))

const LOCAL = ['localhost', '127.0.0.1']

/** The gateway is on this computer. */
function withLocalBypass(environment: Environment): Environment {
  const rules = (environment.NO_PROXY ?? environment.no_proxy ?? '').split(',').map((rule) => rule.trim())
  const all = [...new Set([...rules, ...LOCAL])].filter(Boolean).join(',')
  return { ...environment, NO_PROXY: all, no_proxy: all }
}
