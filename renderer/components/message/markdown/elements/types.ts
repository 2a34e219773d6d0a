import type { ComponentProps, JSX } from 'react'
import type { Components, ExtraProps } from 'react-markdown'

export type MarkdownComponents = Components

export type ElementProps<Name extends keyof JSX.IntrinsicElements> = ComponentProps<Name> & ExtraProps
