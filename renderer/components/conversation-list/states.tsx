import { type ComponentProps, Fragment } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert, cn, mergeUiProps, Skeleton } from '../kit'
import { ItemLeadingSlot } from './Item'

/** Widths in pixels, so uneven as names are. */
const LOADING_LAYOUT = [
  { id: 'first', header: 56, items: [148, 112, 164] },
  { id: 'second', header: 72, items: [128, 156, 96, 140] },
]

export function LoadingState({ className, ...rest }: ComponentProps<'div'>) {
  const bar = (width: number) => <Skeleton data-ui="part:skeleton" className="h-3" style={{ width }} />
  const square = (look?: string) => <Skeleton data-ui="part:skeleton" className={cn('size-5', look)} />
  return (
    <div
      aria-busy
      {...mergeUiProps(rest, 'chat.loading-state')}
      className={cn('flex flex-col px-2.5', className)}
    >
      {LOADING_LAYOUT.map(({ id, header, items }) => (
        <Fragment key={id}>
          <div data-resource-list-loading-group={id}>
            <div data-resource-list-loading-group-header className="flex h-8 items-center gap-2 px-2">
              {square()}
              {bar(header)}
            </div>
            {items.map((width) => (
              <div
                key={width}
                data-resource-list-loading-item
                className="flex h-8 items-center gap-2 px-2 [&>:last-child]:ml-auto"
              >
                <ItemLeadingSlot variant="loading">{square()}</ItemLeadingSlot>
                {bar(width)}
                {square('opacity-60')}
              </div>
            ))}
          </div>
        </Fragment>
      ))}
    </div>
  )
}

export function ErrorState({ message, children, ...rest }: ComponentProps<'div'> & { message?: string }) {
  const { t } = useTranslation()
  return (
    <div {...rest} className={cn('p-2', rest.className)}>
      <Alert data-ui="chat.error-state.alert" role="alert" type="error">
        {message ?? children ?? t('error.boundary.default.message')}
      </Alert>
    </div>
  )
}
