import { foldText } from '@shared/utils/foldText'

interface Base {
  name: string
  groupId: string | null
}

interface KnowledgeBaseGroupSection<Item extends Base = Base> {
  /** Null: the bases outside all groups. */
  groupId: string | null
  items: Item[]
}

/**
 * The bases by their groups: first those outside all groups, then the groups in their order, then groups that only
 * bases still name. While something is searched for, groups without a match are left out.
 */
export function buildKnowledgeBaseGroupSections<Item extends Base>(
  bases: readonly Item[],
  groups: readonly { id: string }[],
  search = '',
): KnowledgeBaseGroupSection<Item>[] {
  const wanted = foldText(search.trim())
  const sections = new Map<string | null, Item[]>([null, ...groups.map(({ id }) => id)].map((id) => [id, []]))
  for (const base of bases) {
    if (!foldText(base.name).includes(wanted)) continue
    const items = sections.get(base.groupId)
    if (items) items.push(base)
    else sections.set(base.groupId, [base])
  }
  return [...sections]
    .map(([groupId, items]) => ({ groupId, items }))
    .filter(({ items }) => !wanted || items.length > 0)
}
