import { clamp } from '@shared/utils/clamp'

const MIN_DELTA = 0.08
const MAX_EVENT_DELTA = 0.8
const PIXEL_DIVISOR = 10
const LINE_DIVISOR = 30
const IDLE_RESET_MS = 180
const SCALE_SENSITIVITY = 0.075

type Wheel = Pick<WheelEvent, 'deltaMode' | 'deltaY' | 'timeStamp'>

/** Touch pads tell of many small steps, wheels of few large ones. */
function normalizePinchWheelDelta({ deltaMode, deltaY }: Pick<Wheel, 'deltaMode' | 'deltaY'>): number {
  const divisor = { [WheelEvent.DOM_DELTA_LINE]: LINE_DIVISOR, [WheelEvent.DOM_DELTA_PAGE]: 1 }[deltaMode]
  return clamp(deltaY / (divisor ?? PIXEL_DIVISOR), -MAX_EVENT_DELTA, MAX_EVENT_DELTA)
}

/** Gathers the steps of a pinch; answers by how much the page grows, or nothing as long as it is too little. */
export function createPinch(): (event: Wheel) => number | undefined {
  let delta = 0
  let lastTime = 0
  return (event) => {
    if (event.timeStamp - lastTime > IDLE_RESET_MS) delta = 0
    lastTime = event.timeStamp
    delta += normalizePinchWheelDelta(event)
    if (Math.abs(delta) < MIN_DELTA) return undefined
    const factor = Math.exp(-delta * SCALE_SENSITIVITY)
    delta = 0
    return factor
  }
}
