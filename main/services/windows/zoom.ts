import { app } from '@runtime'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('Zoom')

const SMALLEST = 0.5
const LARGEST = 2

const preferences = () => application.get('PreferenceService')

/** One step larger or smaller, or back to the pages' own size. All windows have the same zoom. */
export async function handleZoomFactor(delta: number, reset = false): Promise<void> {
  const factor = reset ? 1 : Math.round((preferences().get('app.zoom_factor') + delta) * 10) / 10
  if (factor >= SMALLEST && factor <= LARGEST) await preferences().set('app.zoom_factor', factor)
}

/** Lets pages and setting say the same, whichever of them changes; gives back the function that ends it. */
export function keepZoom(): () => void {
  const show = () => app.setZoomFactor(preferences().get('app.zoom_factor'))
  const adopt = async (factor: number) => {
    await preferences().set('app.zoom_factor', Math.min(Math.max(factor, SMALLEST), LARGEST))
    show() // Beyond the limits the setting may not have changed.
  }
  const stops = [
    preferences().subscribeChange('app.zoom_factor', show),
    app.on('zoom-changed', (factor) => {
      adopt(factor).catch((error: unknown) => logger.error('Could not store the zoom', error))
    }),
  ]
  show()
  return () => {
    for (const stop of stops) stop()
  }
}
