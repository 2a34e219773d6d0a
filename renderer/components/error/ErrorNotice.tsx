import { Alert, Button, mergeUiProps } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { formatErrorDetails } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ErrorBoundary')

function ask(route: 'system.toggle_dev_tools' | 'window.main.reload'): void {
  ipcApi.request(route).catch((error: unknown) => logger.warn(`${route} failed`, error))
}

/** Says what failed and offers to reload. It needs no provider, since any of them may be what failed. */
export function ErrorNotice({ error, ...rest }: { error: Error; 'data-ui'?: string }) {
  return (
    <div
      className="flex w-full flex-col items-center gap-3 p-4"
      {...mergeUiProps(rest, 'ui.default-fallback')}
    >
      <Alert
        type="error"
        showIcon
        message={i18n.t('error.boundary.default.message')}
        description={formatErrorDetails(error)}
        className="max-w-xl"
      />
      <div className="flex gap-2">
        <Button size="sm" variant="outline" onClick={() => ask('system.toggle_dev_tools')}>
          {i18n.t('error.boundary.default.devtools')}
        </Button>
        <Button size="sm" onClick={() => ask('window.main.reload')}>
          {i18n.t('error.boundary.default.reload')}
        </Button>
      </div>
    </div>
  )
}
