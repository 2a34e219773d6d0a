import { type ComponentProps, type ComponentType, memo, type ReactNode, useId } from 'react'

import { cn, mergeUiProps } from '@renderer/components/kit'

type DrawingProps = ComponentProps<'svg'>

interface ChooserProps extends DrawingProps {
  /** Without one, the logo follows the theme. */
  variant?: 'light' | 'dark'
}

/** A logo: draw it as it is, or in an `IconAvatar`. */
export type IconObject = ComponentType<ChooserProps> & {
  light: Drawing
  dark: Drawing | undefined
  /** The avatar has a ground of its own. */
  filled: boolean
  /** "#" and six capital hexadecimal digits. */
  colorPrimary: string
}

/** Draws a logo's content; elements that are referred to take their id from `id('a')`, `id('b')` … */
export type Draw = (id: (letter: string) => string) => ReactNode

interface Drawing {
  /** Such as "aws-bedrock-light". */
  name: string
  viewBox: string
  draw: Draw
}

interface LogoOptions {
  /** In upper camel case, such as "AwsBedrock". */
  name: string
  viewBox: string
  light: Draw
  /** For marks that would be lost on a dark ground. */
  dark?: Draw
  colorPrimary: string
  /** false: the avatar has no ground of its own. */
  filled?: boolean
}

const toKebabCase = (name: string) => name.replace(/(?!^)([A-Z])/g, '-$1').toLowerCase()

function Picture({ drawing: { name, viewBox, draw }, ...props }: DrawingProps & { drawing: Drawing }) {
  // Copies of a logo on one page must not share their gradients: one that goes takes them along.
  const instance = useId()
  return (
    <svg
      xmlns="http://www.w3.org/2000/svg"
      width="1em"
      height="1em"
      fill="none"
      viewBox={viewBox}
      // The name stands beside it.
      aria-hidden
      {...mergeUiProps(props, `ui.${name}`)}
    >
      {draw((letter) => `${instance}-${name}__${letter}`)}
    </svg>
  )
}

export function makeLogo({
  name,
  viewBox,
  light,
  dark,
  colorPrimary,
  filled = true,
}: LogoOptions): IconObject {
  const mark = toKebabCase(name)
  const drawings = {
    light: { name: `${mark}-light`, viewBox, draw: light },
    dark: dark && { name: `${mark}-dark`, viewBox, draw: dark },
  }

  function Logo({ variant, className, ...rest }: ChooserProps) {
    if (!drawings.dark || variant === 'light')
      return <Picture {...rest} drawing={drawings.light} className={className} />
    if (variant === 'dark') return <Picture {...rest} drawing={drawings.dark} className={className} />
    return (
      <>
        <Picture {...rest} drawing={drawings.light} className={cn('dark:hidden', className)} />
        <Picture {...rest} drawing={drawings.dark} className={cn('hidden dark:block', className)} />
      </>
    )
  }

  return Object.assign(Logo, { ...drawings, filled, colorPrimary })
}

interface IconAvatarProps {
  icon: IconObject
  size?: number
  shape?: 'circle' | 'rounded'
  className?: string
}

/** A logo on its ground. In a list that changes, the next logo takes over the elements of the one before. */
export const IconAvatar = memo(function IconAvatar({
  icon: { light, dark, filled },
  size = 32,
  shape = 'circle',
  className,
}: IconAvatarProps) {
  const box = { width: size, height: size }
  return (
    <span
      data-slot="avatar"
      data-ui="part:avatar"
      className={cn(
        'flex shrink-0 items-center justify-center overflow-hidden bg-clip-padding text-foreground select-none',
        shape === 'circle' ? 'rounded-full' : 'rounded-[20%]',
        filled && 'bg-background',
        className,
      )}
      style={box}
    >
      <Picture drawing={light} style={box} className={dark && 'dark:hidden'} />
      {dark && <Picture drawing={dark} style={box} className="hidden dark:block" />}
    </span>
  )
})
