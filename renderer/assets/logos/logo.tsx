import { type ComponentProps, type ComponentType, memo, type ReactNode, useId } from 'react'

import { Avatar, AvatarFallback, cn, mergeUiProps } from '@renderer/components/kit'

type DrawingProps = ComponentProps<'svg'>

interface ChooserProps extends DrawingProps {
  /** Without one, the logo follows the theme. */
  variant?: 'light' | 'dark'
}

interface LogoAvatarProps {
  size?: number
  shape?: 'circle' | 'rounded'
  className?: string
}

/** A logo: draw it as it is, or its `Avatar`. */
export type IconObject = ComponentType<ChooserProps> & {
  Avatar: ComponentType<LogoAvatarProps>
  /** "#" and six capital hexadecimal digits. */
  colorPrimary: string
}

/** Draws a logo's content; elements that are referred to take their id from `id('a')`, `id('b')` … */
export type Draw = (id: (letter: string) => string) => ReactNode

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

function makeDrawing(name: string, viewBox: string, draw: Draw): ComponentType<DrawingProps> {
  const uiId = `ui.${toKebabCase(name)}`
  return function Drawing(props) {
    // Copies of a logo on one page must not share their gradients: one that goes takes them along.
    const instance = useId()
    return (
      <svg
        xmlns="http://www.w3.org/2000/svg"
        width="1em"
        height="1em"
        fill="none"
        viewBox={viewBox}
        {...mergeUiProps(props, uiId)}
      >
        {draw((letter) => `${instance}-${name.toLowerCase()}__${letter}`)}
      </svg>
    )
  }
}

export function makeLogo({
  name,
  viewBox,
  light,
  dark,
  colorPrimary,
  filled = true,
}: LogoOptions): IconObject {
  const Light = makeDrawing(`${name}Light`, viewBox, light)
  const Dark = dark && makeDrawing(`${name}Dark`, viewBox, dark)

  function Logo({ variant, className, ...rest }: ChooserProps) {
    if (!Dark || variant === 'light') return <Light {...rest} className={className} />
    if (variant === 'dark') return <Dark {...rest} className={className} />
    return (
      <>
        <Light {...rest} className={cn('dark:hidden', className)} />
        <Dark {...rest} className={cn('hidden dark:block', className)} />
      </>
    )
  }

  function LogoAvatar({ size = 32, shape = 'circle', className }: LogoAvatarProps) {
    const box = { width: size, height: size }
    return (
      <Avatar
        className={cn('overflow-hidden', shape === 'circle' ? 'rounded-full' : 'rounded-[20%]', className)}
        style={box}
      >
        <AvatarFallback className={cn('text-foreground', filled ? 'bg-background' : 'bg-transparent')}>
          <Light style={box} className={Dark && 'dark:hidden'} />
          {Dark && <Dark style={box} className="hidden dark:block" />}
        </AvatarFallback>
      </Avatar>
    )
  }

  return Object.assign(Logo, { Avatar: memo(LogoAvatar), colorPrimary })
}
