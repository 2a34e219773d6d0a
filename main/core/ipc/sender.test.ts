import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { afterAll, describe, expect, it } from 'vitest'

import type { MessageEvent } from '@runtime'

import { isAppRendererUrl, validateSender } from './sender'

const folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'vorelith-sender-')))
const root = path.join(folder, 'app')
mkdirSync(root)
const link = path.join(folder, 'link')
symlinkSync(root, link, 'junction')
afterAll(() => rmSync(folder, { recursive: true }))

const fileUrl = (...segments: string[]) => pathToFileURL(path.join(root, ...segments)).href
const devServer = 'http://localhost:5173/'

describe('which pages are ours', () => {
  it.each([
    ['a page of the program', fileUrl('windows', 'main', 'index.html'), true],
    ['the folder of the program itself', fileUrl(), true],
    ['a folder whose name only begins like it', `${fileUrl()}-other/index.html`, false],
    ['a path that climbs out', `${fileUrl()}/../secret.html`, false],
    ['a path that climbs out in disguise', `${fileUrl()}/%2e%2e/secret.html`, false],
    ['a folder whose name begins with two dots', fileUrl('..hidden', 'index.html'), true],
    ['a file on another computer', 'file://elsewhere/app/index.html', false],
    ['a web page', 'https://example.com/', false],
    ['no address', '', false],
    ['no address at all', 'index.html', false],
  ])('%s', (_, url, expected) => {
    expect(isAppRendererUrl(url, undefined, root)).toBe(expected)
  })

  it.each([
    ['a page of the development server', 'http://localhost:5173/windows/main/index.html', devServer, true],
    ['another port of the same host', 'http://localhost:5174/', devServer, false],
    ['any page when the configured address is none', 'http://localhost:5173/', 'localhost', false],
  ])('in development, %s', (_, url, server, expected) => {
    expect(isAppRendererUrl(url, server, root)).toBe(expected)
  })

  it('knows the program by its real path, and by the configured one when there is none', () => {
    expect(isAppRendererUrl(fileUrl('index.html'), undefined, link)).toBe(true)
    const missing = path.join(folder, 'missing')
    expect(isAppRendererUrl(pathToFileURL(path.join(missing, 'a.html')).href, undefined, missing)).toBe(true)
  })
})

describe('who may send messages', () => {
  const top = { url: fileUrl('index.html'), parent: null }
  it.each([
    ['the top frame of a page of ours', 'window', top, true],
    ['a page shown inside another, whatever its address', 'webview', top, false],
    ['a frame inside a page of ours', 'window', { url: top.url, parent: top }, false],
    ['nobody in particular', 'window', null, false],
    ['a foreign page', 'window', { url: 'https://example.com/', parent: null }, false],
  ])('%s', (_, kind, senderFrame, expected) => {
    expect(validateSender({ sender: { kind }, senderFrame } as MessageEvent, root)).toBe(expected)
  })
})
