import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const codeCliRoutes = {
  'code_cli.check_claude_login': defineRoute({ input: nothing, output: z.boolean() }),
}
