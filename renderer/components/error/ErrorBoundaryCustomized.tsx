import { toError } from '@shared/utils/errorMessage'
import { Component, type ComponentType, type ErrorInfo, type ReactNode } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { ErrorNotice } from './ErrorNotice'

const logger = loggerService.withContext('ErrorBoundary')

interface ErrorBoundaryProps {
  children: ReactNode
  /** Shown in place of the children that failed; absent: a notice with a way to reload the window. */
  fallbackComponent?: ComponentType<{ error: Error }>
  onError?: (error: Error, info: ErrorInfo) => void
}

/**
 * Keeps a failure while drawing from blanking more than its own part of the window. It stays until the boundary
 * is made anew: give it another `key` to try again.
 */
export class ErrorBoundaryCustomized extends Component<ErrorBoundaryProps, { error: Error | null }> {
  override state: { error: Error | null } = { error: null }

  static getDerivedStateFromError(error: unknown) {
    return { error: toError(error) }
  }

  override componentDidCatch(error: Error, info: ErrorInfo): void {
    logger.error('Caught a render error', error, { componentStack: info.componentStack })
    this.props.onError?.(error, info)
  }

  override render(): ReactNode {
    const { error } = this.state
    const { children, fallbackComponent: Fallback = ErrorNotice } = this.props
    return error ? <Fallback error={error} /> : children
  }
}
