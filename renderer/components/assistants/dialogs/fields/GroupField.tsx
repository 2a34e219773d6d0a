import type { EntityType } from '@shared/data/entity'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useGroupMutations, useGroups } from '@renderer/hooks/groups'

import {
  CreateGroupDialog,
  Select,
  SelectContent,
  SelectItem,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from '../../../kit'

interface GroupFieldProps {
  id?: string
  entityType: EntityType
  value: string | null
  onChange: (groupId: string | null) => void
}

const NONE = 'none'
const NEW = 'new'

/** The group that something belongs to; a new one can be made on the way. */
export function GroupField({ id, entityType, value, onChange }: GroupFieldProps) {
  const { t } = useTranslation()
  const [isCreating, setIsCreating] = useState(false)
  const { groups } = useGroups(entityType)
  const { createGroup } = useGroupMutations(entityType)
  return (
    <>
      <Select
        value={value ?? NONE}
        onValueChange={(chosen) => {
          if (chosen === NEW) setIsCreating(true)
          else onChange(chosen === NONE ? null : chosen)
        }}
      >
        <SelectTrigger id={id} className="w-72 max-w-full">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={NONE}>{t('knowledge.groups.ungrouped')}</SelectItem>
          {groups.map((group) => (
            <SelectItem key={group.id} value={group.id}>
              {group.name}
            </SelectItem>
          ))}
          <SelectSeparator />
          <SelectItem value={NEW}>{t('library.config.basic.new_group')}</SelectItem>
        </SelectContent>
      </Select>
      <CreateGroupDialog
        open={isCreating}
        onOpenChange={setIsCreating}
        title={t('library.config.basic.new_group')}
        submitLabel={t('library.config.dialogs.create.submit')}
        onCreate={async (name) => {
          const group = await createGroup(name)
          onChange(group.id)
          setIsCreating(false)
        }}
      />
    </>
  )
}
