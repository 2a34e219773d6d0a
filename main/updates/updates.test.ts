import { generateKeyPairSync, sign } from 'node:crypto'

import { expect, it } from 'vitest'

import { compareVersions, readFeed } from './release'
import { selectReleaseNotes } from './releaseNotes'

it('knows which version is the newer one', () => {
  const inOrder = ['1.9.9', '2.0.0-beta.2', '2.0.0-beta.10', '2.0.0-rc.1', '2.0.0', '2.0.10', '2.1.0-beta.1']
  expect(inOrder.toReversed().toSorted(compareVersions)).toEqual(inOrder)
  expect(compareVersions('2.0.0', '2.0.0')).toBe(0)
})

it('believes only what the maker has signed for this channel and system', () => {
  const [ours, other] = [generateKeyPairSync('ed25519'), generateKeyPairSync('ed25519')]
  const publicKey = ours.publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
  const release = {
    version: '2.1.0',
    channel: 'latest',
    system: 'linux-x64',
    file: 'a.tar.zst',
    size: 1,
    sha512: 'a'.repeat(128),
    date: '2027-01-01',
  }
  const feedOf = (change: object, key = ours.privateKey) => {
    const text = JSON.stringify({ ...release, ...change })
    return JSON.stringify({ release: text, signature: sign(null, Buffer.from(text), key).toString('base64') })
  }
  const read = (feed: string) => readFeed(feed, publicKey, { channel: 'latest', system: 'linux-x64' })

  expect(read(feedOf({}))).toEqual(release)
  expect(() => read(feedOf({}).replace('2.1.0', '2.2.0'))).toThrow('not signed')
  expect(() => read(feedOf({}, other.privateKey))).toThrow('not signed')
  expect(() => read(feedOf({ channel: 'beta' }))).toThrow('beta')
  expect(() => read(feedOf({ system: 'windows-x64' }))).toThrow('windows-x64')
  expect(() => read(feedOf({ version: '../2.1.0' }))).toThrow()
  expect(() => read(feedOf({ file: '../../x' }))).toThrow()
})

const both = '<!--LANG:en-->\nNews\n<!--LANG:zh-CN-->\n新闻\n<!--LANG:END-->'
it.each([
  ['both languages', both, 'de-DE', 'News'],
  ['both languages', both, 'zh-TW', '新闻'],
  ['English alone', '<!--LANG:en-->\nNews\n<!--LANG:END-->', 'zh-CN', 'News'],
  ['no marks', 'News', 'zh-CN', 'News'],
])('shows notes with %s: %s, %s', (_kind, notes, language, expected) => {
  expect(selectReleaseNotes(notes, language)).toBe(expected)
})
