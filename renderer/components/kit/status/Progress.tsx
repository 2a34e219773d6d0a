import { SearchIcon } from 'lucide-react'
import type { ComponentProps, CSSProperties, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { classNames, cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** Placeholder for content that is still loading; its size comes from the caller. */
export function Skeleton({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="skeleton"
      className={cn('animate-pulse rounded-md bg-accent', className)}
      {...mergeUiProps(rest, 'ui.skeleton part:skeleton')}
    />
  )
}

/** Placeholder for a word in a line of text that is still loading. */
export function SkeletonSpan({ width = '60px' }: { width?: string }) {
  return (
    <span
      data-ui="ui.skeleton-span"
      className="inline-block h-[1em] animate-pulse rounded-md bg-accent align-middle"
      style={{ width, minWidth: width }}
    />
  )
}

interface SpinnerProps {
  text?: ReactNode
  className?: string
}

/** Loading indicator of a search. */
export function Spinner({ text, className = '' }: SpinnerProps) {
  return (
    <div data-ui="ui.spinner" className={classNames('spinner-tint flex items-center gap-1', className)}>
      <SearchIcon size={16} aria-hidden />
      <span>{text}</span>
    </div>
  )
}

interface DotsLoaderProps {
  /** Diameter of a dot in pixels. */
  size?: number
  /** Speed of the animation; 2 is twice as fast. */
  speed?: number
  color?: string
}

/** Loading indicator with three dots. Only one element moves, as each animated one costs every frame a layer. */
export function DotsLoader({ size = 4, speed = 1, color = 'currentColor' }: DotsLoaderProps) {
  const dot = { width: size, height: size }
  return (
    <span
      data-ui="ui.dots-loader"
      aria-hidden
      className="relative inline-flex items-center"
      style={{ gap: size }}
    >
      {[0, 1, 2].map((index) => (
        <span
          key={index}
          className="rounded-full"
          style={{ ...dot, background: `color-mix(in oklab, ${color} 35%, transparent)` }}
        />
      ))}
      <span
        className="dot-beat absolute left-0 rounded-full"
        style={{ ...dot, background: color, animationDuration: `${1.2 / speed}s` }}
      />
    </span>
  )
}

interface CircularProgressProps {
  /** 0 to 100. */
  value: number
  size?: number
  /** For both circles. */
  strokeWidth?: number
  circleStrokeWidth?: number
  progressStrokeWidth?: number
  shape?: 'round' | 'square' | 'butt'
  showLabel?: boolean
  renderLabel?: (value: number) => ReactNode
  className?: string
  progressClassName?: string
  labelClassName?: string
}

export function CircularProgress({
  value,
  size = 100,
  strokeWidth,
  circleStrokeWidth = 10,
  progressStrokeWidth = 10,
  shape = 'round',
  showLabel = false,
  renderLabel,
  className,
  progressClassName,
  labelClassName,
}: CircularProgressProps) {
  const trackWidth = strokeWidth ?? circleStrokeWidth
  const progressWidth = strokeWidth ?? progressStrokeWidth
  const { t } = useTranslation()
  const radius = size / 2 - Math.max(trackWidth, progressWidth) / 2
  const circumference = 2 * Math.PI * radius
  const shown = Math.min(100, Math.max(0, value))
  const circle = { cx: size / 2, cy: size / 2, r: radius, fill: 'none', strokeDasharray: circumference }
  return (
    <div
      data-ui="ui.circular-progress"
      role="progressbar"
      aria-label={t('common.loading')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={shown}
      className="relative inline-flex items-center justify-center"
    >
      <svg width={size} height={size} viewBox={`0 0 ${size} ${size}`} className="-rotate-90" aria-hidden>
        <circle
          {...circle}
          strokeWidth={trackWidth}
          strokeDashoffset="0"
          className={cn('stroke-primary/25', className)}
        />
        <circle
          {...circle}
          strokeWidth={progressWidth}
          strokeLinecap={shape}
          strokeDashoffset={circumference * (1 - shown / 100)}
          className={cn('stroke-primary transition-[stroke-dashoffset] duration-300', progressClassName)}
        />
      </svg>
      {showLabel && (
        <div
          className={cn(
            'absolute inset-0 flex items-center justify-center text-sm tabular-nums',
            labelClassName,
          )}
        >
          {renderLabel ? renderLabel(shown) : shown}
        </div>
      )}
    </div>
  )
}

interface IndicatorLightProps {
  /** "green" or any colour. */
  color: string
  size?: number
  shadow?: boolean
  animation?: boolean
  style?: CSSProperties
  className?: string
}

/** The dot that shows whether something runs. */
export function IndicatorLight({
  color,
  size = 8,
  shadow = true,
  animation = true,
  style,
  className,
}: IndicatorLightProps) {
  const shade = color === 'green' ? '#22c55e' : color
  return (
    <div
      data-ui="ui.indicator-light"
      className={cn('shrink-0 rounded-full', className)}
      style={{
        width: size,
        height: size,
        backgroundColor: shade,
        boxShadow: shadow ? `0 0 6px ${shade}` : 'none',
        animation: animation ? 'pulse 2s infinite' : 'none',
        ...style,
      }}
    />
  )
}
