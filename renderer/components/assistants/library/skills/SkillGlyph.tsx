import type { LucideIcon } from 'lucide-react'

/** Stands where assistants and agents have their picture. */
export const SkillGlyph = ({ icon: Icon }: { icon: LucideIcon }) => (
  <span className="flex size-9 shrink-0 items-center justify-center rounded-lg border-[0.5px] bg-muted text-icon">
    <Icon aria-hidden size={18} />
  </span>
)
