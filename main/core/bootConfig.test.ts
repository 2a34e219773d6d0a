import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { DefaultBootConfig } from '@shared/data/bootConfig'

import { bootConfigService } from './bootConfig'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'boot-config-'))
  file = path.join(folder, 'home/boot-config.json')
  bootConfigService.useFile(file)
})

afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true })
})

function given(text: string): void {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, text)
}

const written = (): unknown => JSON.parse(readFileSync(file, 'utf8'))

const map = { '/opt/vorelith': '/data/vorelith' }

it('takes the defaults without a file', () => {
  expect(bootConfigService.hasLoadError()).toBe(false)
  expect(bootConfigService.getAll()).toEqual(DefaultBootConfig)
  expect(existsSync(file)).toBe(false)
})

it('keeps the valid entries beside invalid ones, and rewrites the file only when told to', () => {
  const text = JSON.stringify({
    'app.disable_hardware_acceleration': 'yes',
    'app.user_data_path': map,
    'temp.user_data_relocation': { status: 'pending', taskId: 'no-uuid', from: '/a', to: '/b', copy: true },
    'from.a.newer.version': 1,
  })
  given(text)
  expect(bootConfigService.getLoadError()).toMatchObject({ type: 'validation_error', filePath: file })
  expect(bootConfigService.getAll()).toEqual({ ...DefaultBootConfig, 'app.user_data_path': map })
  expect(readFileSync(file, 'utf8')).toBe(text)

  bootConfigService.repair()
  expect(written()).toEqual({ ...DefaultBootConfig, 'app.user_data_path': map, 'from.a.newer.version': 1 })
  expect(bootConfigService.hasLoadError()).toBe(false)
})

it.each([['{"app.user_data_path":'], ['[]'], ['null'], ['']])(
  'calls %j damaged, and can delete it',
  (text) => {
    given(text)
    expect(bootConfigService.getLoadError()?.type).toBe('parse_error')
    expect(bootConfigService.getAll()).toEqual(DefaultBootConfig)
    bootConfigService.reset()
    expect(existsSync(file)).toBe(false)
  },
)

it('reports a file that cannot be read', () => {
  mkdirSync(file, { recursive: true })
  expect(bootConfigService.getLoadError()?.type).toBe('read_error')
})

it('writes several changes at once, a moment later or when asked to', () => {
  vi.useFakeTimers()
  bootConfigService.set('app.disable_hardware_acceleration', true)
  bootConfigService.set('app.user_data_path', map)
  expect(existsSync(file)).toBe(false)
  vi.advanceTimersByTime(499)
  expect(written()).toMatchObject({ 'app.disable_hardware_acceleration': true, 'app.user_data_path': map })

  bootConfigService.set('app.disable_hardware_acceleration', false)
  bootConfigService.flush()
  expect(written()).toMatchObject({ 'app.disable_hardware_acceleration': false })
})

it('refuses a value against the rules', () => {
  expect(() => bootConfigService.set('app.disable_hardware_acceleration', 'yes' as never)).toThrow()
  expect(bootConfigService.get('app.disable_hardware_acceleration')).toBe(false)
})

it('tells the caller when it cannot write, and leaves no half file', () => {
  mkdirSync(path.join(file, 'in the way'), { recursive: true })
  expect(() => bootConfigService.persist()).toThrow()
  expect(existsSync(`${file}.${process.pid}.tmp`)).toBe(false)
})
