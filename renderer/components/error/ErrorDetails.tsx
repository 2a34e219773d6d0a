import type { SerializedError } from '@shared/ai/serializedError'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Badge, cn } from '@renderer/components/kit'

import { highlightJson } from './highlightJson'
import { truncateLargeData } from './truncateLargeData'

type ShownError = Pick<SerializedError, 'name' | 'message' | 'stack' | 'cause'>

const codeClasses =
  'max-h-80 overflow-auto rounded-md bg-muted p-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap select-text'

function Row({ label, badge, children }: { label: string; badge?: ReactNode; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-2 text-xs font-medium text-muted-foreground">
        {label}: {badge}
      </div>
      {children}
    </div>
  )
}

/** What every error has. */
export function BuiltinError({ error: { name, message, stack } }: { error: ShownError }) {
  const { t } = useTranslation()
  return (
    <>
      {name && (
        <Row label={t('error.name')}>
          <span className="select-text">{name}</span>
        </Row>
      )}
      {message && (
        <Row label={t('error.message')}>
          <span className="wrap-anywhere whitespace-pre-wrap select-text">{message}</span>
        </Row>
      )}
      {stack && (
        <Row label={t('error.stack')}>
          <pre className={codeClasses}>{stack}</pre>
        </Row>
      )}
    </>
  )
}

interface ShownCause {
  text: string
  /** Markup of the highlighter. */
  html?: string
  truncated: boolean
}

/** The error and what led to it. */
export function ErrorCauseView({ error }: { error: ShownError }) {
  const { t } = useTranslation()
  const [cause, setCause] = useState<ShownCause>()
  const describe = useEffectEvent((text: string) => describeCause(text, t))
  const text = error.cause ?? ''

  useEffect(() => {
    let isCurrent = true
    // After the first drawing: large causes take their time.
    const timer = setTimeout(async () => {
      const described = await describe(text)
      if (isCurrent) setCause(described)
    })
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [text])

  return (
    <>
      <BuiltinError error={error} />
      {text && cause && (
        <Row
          label={t('error.cause')}
          badge={cause.truncated && <Badge variant="secondary">{t('error.truncatedBadge')}</Badge>}
        >
          {cause.html ? (
            <div
              className={cn(codeClasses, '[&_pre]:bg-transparent!')}
              dangerouslySetInnerHTML={{ __html: cause.html }}
            />
          ) : (
            <pre className={codeClasses}>{cause.text}</pre>
          )}
        </Row>
      )}
    </>
  )
}

async function describeCause(text: string, t: (key: string) => string): Promise<ShownCause> {
  const { content, truncated, isLikelyBase64 } = truncateLargeData(text, t)
  const plain = { text: content, truncated }
  if (isLikelyBase64) return plain
  try {
    return { ...plain, html: await highlightJson(JSON.stringify(JSON.parse(content), null, 2)) }
  } catch {
    return plain // No JSON, which is the usual case.
  }
}
