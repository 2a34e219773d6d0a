import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { loggerService } from './logger'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'log-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

function logged(): string {
  return readdirSync(folder)
    .map((name) => readFileSync(path.join(folder, name), 'utf8'))
    .join('')
}

it('writes one file a day for the owner alone, keeps a month, and begins with what was said before', () => {
  writeFileSync(path.join(folder, 'app.2001-01-01.log'), 'long ago')
  writeFileSync(path.join(folder, 'boot-whenReady.cpuprofile'), 'not a log')
  const logger = loggerService.withContext('Test')
  logger.info('early')
  loggerService.open({ folder, level: 'info', consoleLevel: 'none' })
  logger.debug('too fine')
  logger.warn('later', { reason: 'none' })
  loggerService.finish()
  logger.error('too late')

  const [today, ...others] = readdirSync(folder)
  expect(today).toMatch(/^app\.\d{4}-\d{2}-\d{2}\.log$/)
  expect(others).toEqual(['boot-whenReady.cpuprofile'])
  if (process.platform !== 'win32') expect(statSync(path.join(folder, today!)).mode & 0o777).toBe(0o600)
  const lines = readFileSync(path.join(folder, today!), 'utf8').trimEnd().split('\n')
  expect(lines.map((line) => line.split(' ').slice(1).join(' '))).toEqual([
    'INFO    [Test] early',
    "WARN    [Test] later { reason: 'none' }",
  ])
})

it('writes errors with their details and causes, and never a secret', () => {
  loggerService.open({ folder, level: 'info', consoleLevel: 'none' })
  const logger = loggerService.withContext('Test')
  const error = Object.assign(
    new Error('GET https://api.example.com/v1?key=hush-hush-1&page=2 failed', {
      cause: new Error('Authorization: Bearer hush-hush-2'),
    }),
    { status: 401, headers: { Authorization: 'hush-hush-3', accept: 'text/html' } },
  )
  logger.error('Request failed with sk-hushhushhush4', error, {
    provider: { apiKeys: [{ key: 'hush-hush-5' }], name: 'Example' },
    access_token: 'hush-hush-6',
    inputTokens: 12,
    proxy: 'http://user:hush-hush-7@proxy:8080',
  })
  const circle: Record<string, unknown> = { name: 'circle' }
  circle.self = circle
  logger.info(
    'Odd values',
    circle,
    new Map([['password', 'hush-hush-8']]),
    new Uint8Array(3),
    null,
    undefined,
  )
  loggerService.finish()

  expect(logged()).not.toMatch(/hush/)
  for (const kept of [
    'page=',
    'status: 401',
    'text/html',
    '[cause]',
    'Example',
    'inputTokens: 12',
    'proxy:8080',
  ]) {
    expect(logged()).toContain(kept)
  }
  expect(logged()).toContain(
    "{ name: 'circle', self: [circular] } { password: [hidden] } [3 bytes] null undefined",
  )
})

it('does without a file where none can be written', () => {
  const told = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const inTheWay = path.join(folder, 'file')
  writeFileSync(inTheWay, '')
  loggerService.open({ folder: path.join(inTheWay, 'logs'), level: 'info', consoleLevel: 'none' })
  const logger = loggerService.withContext('Test')
  logger.error('one')
  logger.error('two')
  loggerService.finish()
  expect(told).toHaveBeenCalledOnce()
  told.mockRestore()
})
