import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { afterEach, beforeEach, expect, it } from 'vitest'

import { preparePreferences, wishForSpellCheck, wishForTheme } from './preferences'

let profile: string
let file: string
beforeEach(() => {
  profile = mkdtempSync(path.join(os.tmpdir(), 'preferences-test-'))
  file = path.join(profile, 'Default/Preferences')
  mkdirSync(path.dirname(file))
})
afterEach(() => rmSync(profile, { recursive: true }))

const prepared = () => {
  preparePreferences(profile)
  return JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>
}

it('keeps what the browser has stored, and takes a wish back when it has gone', () => {
  writeFileSync(file, '{"browser":{"zoom":2},"profile":{"name":"Ann"},"spellcheck":{"dictionary":"de"}}')
  wishForSpellCheck(profile, true, ['fr', 'en-GB'])
  const { browser, profile: own, spellcheck } = prepared()
  expect(browser).toEqual({ zoom: 2, enable_spellchecking: true })
  expect(own).toEqual({ name: 'Ann', password_manager_enabled: false })
  expect(spellcheck).toEqual({ dictionaries: ['fr', 'en-GB'] })

  wishForSpellCheck(profile, false, ['fr', 'en-GB'])
  expect(prepared()).toMatchObject({
    browser: { zoom: 2, enable_spellchecking: false },
    spellcheck: { dictionaries: [], dictionary: '' },
  })
  expect(readdirSync(profile)).toEqual(['Default'])
})

it('keeps wishes for one part of the browser apart', () => {
  wishForSpellCheck(profile, true, ['de'])
  wishForTheme(profile, true)
  expect(prepared()).toMatchObject({ browser: { enable_spellchecking: true, theme: { color_scheme2: 2 } } })
  wishForSpellCheck(profile, false, [])
  expect(prepared()).toMatchObject({ browser: { enable_spellchecking: false, theme: { color_scheme2: 2 } } })
})

it.each(['', '{"browser":', '[]', 'null'])('starts anew with files that hold %j', (damaged) => {
  writeFileSync(file, damaged)
  writeFileSync(path.join(profile, 'Wishes.json'), damaged)
  expect(prepared()).toMatchObject({ browser: { enable_spellchecking: false } })
  wishForSpellCheck(profile, true, ['de'])
  expect(prepared()).toMatchObject({ browser: { enable_spellchecking: true } })
})
