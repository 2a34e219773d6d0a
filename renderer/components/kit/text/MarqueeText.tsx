import { type CSSProperties, memo, type ReactNode, useEffect, useRef, useState } from 'react'

const PIXELS_PER_SECOND = 30
/** Share of the animation during which the text rests at either end. */
const REST = 0.3

/** One line of text. If it is too long for its container, it scrolls to its end and back while hovered or focused. */
export const MarqueeText = memo(function MarqueeText({ children }: { children?: ReactNode }) {
  const box = useRef<HTMLSpanElement>(null)
  const text = useRef<HTMLSpanElement>(null)
  const [hiddenWidth, setHiddenWidth] = useState(0)

  useEffect(() => {
    const observer = new ResizeObserver(() => {
      setHiddenWidth(Math.max(0, text.current!.scrollWidth - box.current!.clientWidth))
    })
    observer.observe(box.current!)
    observer.observe(text.current!)
    return () => observer.disconnect()
  }, [])

  const isCut = hiddenWidth > 1
  const way = {
    '--marquee-way': `-${hiddenWidth}px`,
    '--marquee-time': `${hiddenWidth / PIXELS_PER_SECOND / (1 - REST) + 1}s`,
  } as CSSProperties
  return (
    <span ref={box} data-ui="ui.marquee-text" className="block max-w-full overflow-hidden whitespace-nowrap">
      <span ref={text} className={isCut ? 'marquee' : 'inline-block'} style={isCut ? way : undefined}>
        {children}
      </span>
    </span>
  )
})
