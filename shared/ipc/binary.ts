import { z } from 'zod'

import type { BinaryRemoval, BinaryToolSnapshot } from '../data/binary'
import { defineRoute, nothing } from './define'

const name = z.string().min(1)
const versions = z.record(z.string(), z.string())

/** Helper programs that the application installs, each identified by the name of its command. */
export const binaryRoutes = {
  'binary.get_tool_snapshots': defineRoute({
    input: z.array(name),
    output: z.custom<Record<string, BinaryToolSnapshot>>(),
  }),
  /** Returns when the tool can be used; its snapshot shows the progress meanwhile. */
  'binary.install_tool': defineRoute({
    input: z.strictObject({ name, targetVersion: z.string().optional() }),
    output: nothing,
  }),
  /** Fails only if the tool could not be stored; a failed installation is reported in the snapshot. */
  'binary.add_custom_tool': defineRoute({
    input: z.strictObject({ name: z.string(), tool: z.string(), requestedVersion: z.string().optional() }),
    output: nothing,
  }),
  'binary.remove_tool': defineRoute({
    input: z.strictObject({ name, definitionOnly: z.boolean().optional() }),
    output: z.custom<BinaryRemoval>(),
  }),
  /** Latest versions by tool; with `true`, mise is asked again. */
  'binary.get_latest_versions': defineRoute({ input: z.boolean(), output: versions }),
}

export interface BinaryEvents {
  /** A tool was installed, removed or is being worked on: snapshots are out of date. */
  'binary.availability_changed': undefined
}
