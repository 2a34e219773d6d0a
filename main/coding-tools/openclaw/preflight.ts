import path from 'node:path'

import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'
import { z } from 'zod'

import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { isZentriManagedConfigPath } from './configFile'
import type { JsonSchema } from './configSchema'
import {
  OpenClawPreflightError,
  type OpenClawRuntime,
  runOpenClawCommand,
  sanitizeOpenClawDiagnostic,
} from './program'

const logger = loggerService.withContext('OpenClawService')

/** It describes some hundred plug-ins, in 2.4 MB. */
const SCHEMA_LIMIT_BYTES = 4_194_304
const SHOWN_ISSUES = 5

const issues = z.array(
  z.object({ path: z.string(), message: z.string(), allowedValues: z.array(z.unknown()).optional() }),
)
const reportSchema = z.object({
  valid: z.boolean(),
  path: z.string().optional(),
  issues: issues.default([]),
  warnings: issues.default([]),
})
type OpenClawValidation = z.infer<typeof reportSchema>

export async function validateConfig(
  runtime: OpenClawRuntime,
  configPath: string,
): Promise<OpenClawValidation> {
  try {
    const report = await askForReport(runtime, configPath)
    if (report.path === undefined || path.resolve(report.path) !== path.resolve(configPath)) {
      const paths = { expected: configPath, reported: report.path }
      logger.error('OpenClaw config validation used an unexpected config path', paths)
      throw new OpenClawPreflightError('binary_incompatible')
    }
    return report
  } catch (error) {
    logger.error('OpenClaw config validation failed', { reason: sanitizeOpenClawDiagnostic(error) })
    throw error instanceof OpenClawPreflightError ? error : new OpenClawPreflightError('preflight_failed')
  }
}

async function askForReport(runtime: OpenClawRuntime, configPath: string): Promise<OpenClawValidation> {
  const { exitCode, stdout, stderr, outputTruncated } = await runOpenClawCommand(
    runtime.path,
    ['config', 'validate', '--json'],
    { ...runtime.env, OPENCLAW_CONFIG_PATH: configPath },
  )
  if (outputTruncated) throw new Error('The report is too long')
  if (!stdout.trim()) throw new Error(`No report, but: ${stderr}`)
  const report = reportSchema.parse(JSON.parse(stdout))
  if (exitCode !== (report.valid ? 0 : 1)) throw new Error(`The report contradicts exit code ${exitCode}`)
  if (!report.valid && report.issues.length === 0) throw new Error(`The report names no issue: ${stdout}`)
  return report
}

/** Fails with what is wrong in the settings. */
export async function assertConfigValid(runtime: OpenClawRuntime, configPath: string): Promise<void> {
  const { valid, issues, warnings } = await validateConfig(runtime, configPath)
  const describe = (issue: { path: string; message: string }) =>
    sanitizeOpenClawDiagnostic(`${issue.path}: ${issue.message}`)
  if (valid) {
    for (const warning of warnings) logger.warn('OpenClaw config validation warning', describe(warning))
    return
  }
  const more = issues.length - SHOWN_ISSUES
  const lines = [
    ...issues.slice(0, SHOWN_ISSUES).map(describe),
    ...(more > 0 ? [t('openclaw.errors.more_issues', { count: more })] : []),
  ]
  const isOurs = issues.some((issue) => isZentriManagedConfigPath(issue.path))
  throw new OpenClawPreflightError(
    isOurs ? 'binary_incompatible' : 'external_config_invalid',
    lines.map((line) => `\n${line}`).join(''),
  )
}

/** What the installed version takes for settings. */
export async function assertSchemaCapability(runtime: OpenClawRuntime): Promise<JsonSchema> {
  try {
    return await askForSchema(runtime)
  } catch (error) {
    const reason = sanitizeOpenClawDiagnostic(error)
    logger.warn('OpenClaw schema capability check failed', { reason })
    throw new OpenClawPreflightError('binary_incompatible', `\n${reason}`)
  }
}

async function askForSchema({ path: program, env }: OpenClawRuntime): Promise<JsonSchema> {
  const { exitCode, stdout, stderr, outputTruncated } = await runOpenClawCommand(
    program,
    ['config', 'schema'],
    env,
    { stdoutLimitBytes: SCHEMA_LIMIT_BYTES },
  )
  const [firstLine] = stderr.trim().split('\n')
  if (exitCode !== 0)
    throw new Error(`config schema exited with code ${exitCode}${firstLine ? `: ${firstLine}` : ''}`)
  if (outputTruncated) throw new Error('config schema output exceeded the capture limit')
  const schema = parseJSON(stdout)
  if (schema === undefined) throw new Error('config schema did not return valid JSON')
  if (!isRecord(schema)) throw new Error('config schema did not return a top-level object')
  return schema
}
