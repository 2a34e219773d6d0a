import { Component, type ReactNode } from 'react'

import { Alert } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { IS_DEV } from '@renderer/services/LoggerService'

interface MessageErrorBoundaryProps {
  children: ReactNode
  fallback?: ReactNode
}

/** Around the content of each message, so that one that can't be drawn leaves the others alone. */
export class MessageErrorBoundary extends Component<
  MessageErrorBoundaryProps,
  { hasError: boolean; error: unknown }
> {
  override state: { hasError: boolean; error: unknown } = { hasError: false, error: undefined }

  static getDerivedStateFromError(error: unknown) {
    return { hasError: true, error }
  }

  override render(): ReactNode {
    const { hasError, error } = this.state
    if (!hasError) return this.props.children
    const description = i18n.t('error.render.description')
    return (
      this.props.fallback ?? (
        <Alert
          type="error"
          data-ui="chat.error-fallback.alert"
          message={i18n.t('error.render.title')}
          description={IS_DEV && error instanceof Error ? `${description}: ${error.message}` : description}
        />
      )
    )
  }
}
