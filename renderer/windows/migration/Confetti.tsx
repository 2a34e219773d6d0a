import { useLayoutEffect, useRef } from 'react'

const PIECE_COUNT = 48
const COLOR_CLASSES = ['bg-primary', 'bg-success', 'bg-warning', 'bg-info', 'bg-destructive']

/** A short burst, unless the person wants nothing to move. */
export function Confetti() {
  const burst = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    for (const piece of burst.current!.children) throwUp(piece as HTMLElement)
  }, [])
  return (
    <div
      ref={burst}
      data-ui="migration-v2.confetti"
      aria-hidden
      className="pointer-events-none absolute top-1/2 left-1/2"
    >
      {Array.from({ length: PIECE_COUNT }, (_, i) => (
        <i key={i} className={`absolute opacity-0 ${COLOR_CLASSES[i % COLOR_CLASSES.length]}`} />
      ))}
    </div>
  )
}

function throwUp(piece: HTMLElement): void {
  const angle = Math.random() * Math.PI
  const x = Math.cos(angle) * (56 + Math.random() * 148)
  const rise = -(36 + Math.random() * 124)
  const fall = 210 + Math.random() * 250
  const turn = (Math.random() - 0.5) * 720
  const size = 5 + Math.random() * 6
  const isRound = Math.random() < 0.35
  Object.assign(piece.style, {
    width: `${size}px`,
    height: `${isRound ? size : size / 2}px`,
    borderRadius: isRound ? '50%' : '1px',
  })
  const at = (left: number, top: number, rotation: number) =>
    `translate(${left}px, ${top}px) rotate(${rotation}deg)`
  piece.animate(
    [
      { transform: at(0, 0, 0), opacity: 1 },
      { transform: at(0.45 * x, rise, turn), opacity: 1, easing: 'ease-in' },
      { transform: at(x, fall, 1.35 * turn), opacity: 0 },
    ],
    { duration: 1500 + Math.random() * 1100, delay: Math.random() * 120, easing: 'ease-out' },
  )
}
