import { inflateSync } from 'node:zlib'

/** Of Base64; a multiple of four. A page that lies across a border is missed, which doesn't matter here. */
const CHARS_A_STEP = 2 ** 18
const PAGE = /\/Type\s*\/Page\b/g
/** Most programs pack small objects together. */
const PACKED = /\/Type\s*\/ObjStm\b[^]*?stream\r?\n/g
const MAX_UNPACKED_BYTES = 2 ** 20
const MAX_PACKS = 500

/** The same files go along with each step of each answer. */
const known = new Map<string, number>()

/** Roughly how many pages a PDF file in Base64 has; 0 when it doesn't tell. */
export function countPdfPages(data: string): number {
  // Where everything lies in a file stands at its end: no two end alike.
  const key = data.length + Buffer.from(data.slice(-400), 'base64').toString('latin1')
  const pages = known.get(key) ?? count(data)
  known.set(key, pages)
  return pages
}

function count(data: string): number {
  const step = Buffer.alloc(CHARS_A_STEP)
  let pages = 0
  let packs = 0
  for (let at = 0; at < data.length; at += CHARS_A_STEP) {
    const bytes = step.subarray(0, step.write(data.slice(at, at + CHARS_A_STEP), 'base64'))
    if (!bytes.includes('/Type')) continue // Nearly all of a picture.
    const text = bytes.toString('latin1')
    pages += text.match(PAGE)?.length ?? 0
    for (const { 0: start, index } of text.matchAll(PACKED)) {
      if ((packs += 1) > MAX_PACKS) break
      pages += unpack(bytes.subarray(index + start.length)).match(PAGE)?.length ?? 0
    }
  }
  return pages
}

function unpack(bytes: Buffer): string {
  try {
    return inflateSync(bytes, { maxOutputLength: MAX_UNPACKED_BYTES }).toString('latin1')
  } catch {
    return '' // Encrypted, cut off by a border, or hostile.
  }
}
