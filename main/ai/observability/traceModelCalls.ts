import type { TelemetryOptions } from 'ai'

import type { SdkConfig } from '../providers/providerSettings'
import { createCallTelemetry } from './callTelemetry'
import { createHttpTraceFetch } from './httpTrace'
import { getActiveSpan } from './spans'

/** In developer mode the calls of a turn are recorded below it. Whoever runs in no span gets everything as it was. */

export function traceRequests(config: SdkConfig): SdkConfig {
  const parent = getActiveSpan()
  if (!parent?.isRecording()) return config
  const { providerSettings: settings } = config
  const { topicId, modelName } = parent
  const traced = createHttpTraceFetch(settings.fetch ?? fetch, { topicId, modelName, parent }, settings)
  return { ...config, providerSettings: { ...settings, fetch: traced } }
}

export function buildTelemetry(): TelemetryOptions | undefined {
  const parent = getActiveSpan()
  if (!parent?.isRecording()) return undefined
  const { topicId, modelName } = parent
  return { isEnabled: true, integrations: [createCallTelemetry({ topicId, modelName, parent })] }
}
