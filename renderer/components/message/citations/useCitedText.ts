import { type MessagePart, readZentriMeta, type TextPart } from '@shared/data/message'
import { useMemo, useState } from 'react'

import { useMessageParts } from '@renderer/components/message-list'

import {
  type DisplayCitations,
  resolveCitationMarkerParts,
  withCitationTags,
  withToolCitationTags,
} from './markers'
import type { CitationRecord } from './record'
import {
  convertReferencesToCitationReferences,
  convertReferencesToCitations,
  convertSourcesToCitations,
  isSource,
} from './references'
import { resolveMessageCitations } from './toolCitations'

export interface CitedText {
  /** Puts numbers in the place of marks; absent where there are none. */
  postProcess?: (markdown: string) => string
  /** The sources that the numbers lead to. */
  trustedCitations?: readonly CitationRecord[]
}

const NOTHING: CitedText = {}

/**
 * The sources of a text in a message, numbered over the whole message. The answer stays the same while they do.
 * Without a part: of a text that is made of the whole message, such as a translation.
 */
export function useCitedText(messageId: string, part?: TextPart): CitedText {
  const parts = useMessageParts(messageId)
  const next = useMemo(() => citationsOf(part, parts), [part, parts])
  const [current, setCurrent] = useState(next)
  const isSame = isSameCitations(current, next)
  if (!isSame) setCurrent(next)
  const shown = isSame ? current : next
  return useMemo(() => toCitedText(shown), [shown])
}

type Citations =
  | { kind: 'none' }
  | { kind: 'references'; references: readonly unknown[] }
  | { kind: 'sources'; sources: readonly MessagePart[] }
  | { kind: 'tools'; byMarker: DisplayCitations }

function citationsOf(part: TextPart | undefined, parts: readonly MessagePart[]): Citations {
  const texts = parts.filter((other) => other.type === 'text')
  const references = (part ? [part] : texts)
    .map((text) => readZentriMeta(text)?.references)
    .find((list) => list && list.length > 0)
  if (references) return { kind: 'references', references }
  if (!texts.some(({ text }) => text.includes('[cite:'))) {
    const sources = parts.filter(isSource)
    return sources.length > 0 ? { kind: 'sources', sources } : { kind: 'none' }
  }
  // Also without any: what names a source of an earlier answer is left out.
  const projections = resolveCitationMarkerParts(
    texts.map(({ text }) => text),
    resolveMessageCitations(parts),
  )
  const shown = projections.filter((_, at) => !part || texts[at] === part)
  return { kind: 'tools', byMarker: new Map(shown.flatMap(({ byMarker }) => [...byMarker])) }
}

function isSameCitations(a: Citations, b: Citations): boolean {
  if (a === b) return true
  if (a.kind === 'references' && b.kind === 'references') return a.references === b.references
  if (a.kind === 'sources' && b.kind === 'sources')
    return a.sources.length === b.sources.length && a.sources.every((source, at) => source === b.sources[at])
  if (a.kind !== 'tools' || b.kind !== 'tools') return a.kind === b.kind
  return (
    a.byMarker.size === b.byMarker.size &&
    [...a.byMarker].every(([key, { number, url }]) => {
      const other = b.byMarker.get(key)
      return other?.number === number && other.url === url
    })
  )
}

function toCitedText(citations: Citations): CitedText {
  if (citations.kind === 'references') {
    const records = convertReferencesToCitations(citations.references)
    if (records.length === 0) return NOTHING
    const source = convertReferencesToCitationReferences(citations.references, '')?.find(
      ({ citationBlockSource }) => citationBlockSource,
    )?.citationBlockSource
    return { postProcess: (text) => withCitationTags(text, records, source), trustedCitations: records }
  }
  if (citations.kind === 'sources') {
    const records = convertSourcesToCitations(citations.sources)
    return { postProcess: (text) => withCitationTags(text, records), trustedCitations: records }
  }
  if (citations.kind === 'none') return NOTHING
  const { byMarker } = citations
  return {
    postProcess: (text) =>
      withToolCitationTags(text, { byId: new Map(), byMarkerNumber: new Map() }, byMarker).content,
    trustedCitations: [...new Set(byMarker.values())],
  }
}

/** All sources that a message names, as its list shows them. */
export function useMessageCitations(messageId: string): readonly CitationRecord[] {
  const parts = useMessageParts(messageId)
  return useMemo(() => citationsOfMessage(parts), [parts])
}

function citationsOfMessage(parts: readonly MessagePart[]): CitationRecord[] {
  const texts = parts.filter((part) => part.type === 'text')
  const stored = texts.flatMap((part) => convertReferencesToCitations(readZentriMeta(part)?.references ?? []))
  if (stored.length > 0) return stored
  if (!texts.some(({ text }) => text.includes('[cite:'))) return convertSourcesToCitations(parts)
  const projections = resolveCitationMarkerParts(
    texts.map(({ text }) => text),
    resolveMessageCitations(parts),
  )
  return [...new Set(projections.flatMap(({ cited }) => cited))].toSorted((a, b) => a.number - b.number)
}
