import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it, vi } from 'vitest'

import { testAgents } from '@tests/support/testAgents'

import { application } from '../../core/application'
import { forgetRtk } from './commandRewrite'

it.runIf(process.platform !== 'win32')(
  'runs a command as rtk proposes it, but as it stands when rtk fails or the person would be asked',
  async () => {
    const { app, server, openSession, change } = await testAgents()
    const rtk = path.join(app.folder, 'rtk')
    const script = `#!/bin/sh\ncase "$2" in 'echo long') echo "$2 shorter";; *) [ "$1" = --version ] && echo rtk 9.9.9;; esac`
    writeFileSync(rtk, script, { mode: 0o755 })
    const manager = { getToolSnapshot: async () => ({ availability: { source: 'system', path: rtk } }) }
    const getReady = application.getReady.bind(application)
    vi.spyOn(application, 'getReady').mockImplementation((name) =>
      name === 'BinaryManager' ? (manager as never) : getReady(name),
    )
    forgetRtk()
    try {
      const session = openSession()
      const bash = (command: string) => ({ toolCalls: [{ name: 'Bash', input: { command } }] })
      const talk = async () => {
        server.next(bash('echo long'), bash('echo same'), 'Done')
        await session.say('Talk')
        await session.untilQuiet()
        return JSON.stringify(server.requests.at(-1)!.body)
      }
      expect(await talk()).toContain('"long"')
      // As root the program wants to know that it may do everything.
      change({ configuration: { permission_mode: 'bypassPermissions', env_vars: { IS_SANDBOX: '1' } } })
      const sent = await talk()
      expect(sent).toContain('long shorter')
      expect(sent).toContain('"same"')
    } finally {
      vi.restoreAllMocks()
      forgetRtk()
    }
  },
)
