import { isRemoteMcpType, type McpServerRecord } from '@shared/data/mcp'
import { BuiltinMcpServerNames } from '@shared/data/mcp/builtinServers'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
  Button,
  FormField,
  Input,
  TextareaInput,
  useFormContext,
  useWatch,
} from '@renderer/components/kit'
import { SettingChoice, SettingGroup, SettingRow, SettingToggle } from '@renderer/components/settings'
import { tellFailure } from '@renderer/services/tellFailure'

import { registryForCommand } from './registries'
import { beginsWithName, HEADER_SEPARATOR, type McpServerFormValues, splitCommand } from './serverForm'
import { typeLabelKeys } from './typeLabels'

type TextField = {
  [Field in keyof McpServerFormValues]: McpServerFormValues[Field] extends string ? Field : never
}[keyof McpServerFormValues]

interface RowProps {
  name: Exclude<TextField, 'serverType' | undefined>
  label: ReactNode
  help?: ReactNode
  placeholder?: string
  disabled?: boolean
  /** Said when the field is left empty. */
  required?: string
  onEdit?: (text: string) => void
  /** It is written, and may be sent at once. */
  onWritten?: () => void
}

const controlClassName = 'w-88 max-w-full'

function TextRow({ name, label, help, required, onEdit, onWritten, ...input }: RowProps) {
  return (
    <FormField<McpServerFormValues, typeof name>
      name={name}
      rules={{ validate: (value) => !required || value.trim() !== '' || required }}
      render={({ field, fieldState }) => (
        <SettingRow label={label} help={help} error={fieldState.error?.message}>
          {(ids) => (
            <Input
              {...ids}
              {...field}
              {...input}
              spellCheck={false}
              aria-invalid={fieldState.invalid}
              onChange={(event) => {
                onEdit?.(event.target.value)
                field.onChange(event)
              }}
              onBlur={() => {
                onWritten?.()
                field.onBlur()
              }}
              onKeyDown={({ key }) => key === 'Enter' && onWritten?.()}
              className={`h-8 text-sm ${controlClassName}`}
            />
          )}
        </SettingRow>
      )}
    />
  )
}

interface LinesRowProps extends RowProps {
  /** Stands between the name and the value of each line. */
  separator?: RegExp
}

function LinesRow({ name, label, help, placeholder, separator }: LinesRowProps) {
  const { t } = useTranslation()
  return (
    <FormField<McpServerFormValues, typeof name>
      name={name}
      rules={{
        validate: (value) => !separator || beginsWithName(value, separator) || t('settings.mcp.name_missing'),
      }}
      render={({ field, fieldState }) => (
        <SettingRow label={label} help={help} error={fieldState.error?.message} className="items-start">
          {(ids) => (
            <TextareaInput
              {...ids}
              {...field}
              placeholder={placeholder}
              rows={3}
              spellCheck={false}
              wrap="off"
              hasError={fieldState.invalid}
              className={`max-h-60 font-mono text-xs ${controlClassName}`}
            />
          )}
        </SettingRow>
      )}
    />
  )
}

const TYPES = ['stdio', 'streamableHttp', 'sse'] as const

/** Everything about a server that can be typed, inside a `Form`. */
export function ServerFields({ server }: { server?: McpServerRecord }) {
  const { t } = useTranslation()
  const isOwn = server?.type === 'inMemory'
  const isPackage = Boolean(server?.dxtPath)
  const type = useWatch<McpServerFormValues, 'serverType'>({ name: 'serverType' })
  const { getValues, setValue } = useFormContext<McpServerFormValues>()
  const isRemote = isRemoteMcpType(type)
  const args = (
    <LinesRow
      name="args"
      label={t('settings.mcp.args')}
      help={t('settings.mcp.argsTooltip')}
      placeholder={'-y\n@modelcontextprotocol/server-memory'}
    />
  )
  const env = (
    <LinesRow
      name="env"
      label={t(isPackage ? 'settings.mcp.packageConfig' : 'settings.mcp.env')}
      help={t('settings.mcp.envHelp')}
      placeholder={'API_KEY=…'}
      separator={/=/}
    />
  )
  return (
    <>
      <SettingGroup>
        {/* The program finds its own servers by their names, and shows them under others. */}
        {!isOwn && (
          <TextRow name="name" label={t('settings.mcp.name')} required={t('settings.mcp.name_required')} />
        )}
        <TextRow name="description" label={t('settings.mcp.description')} />
      </SettingGroup>
      <SettingGroup>
        {!isOwn && !isPackage && <TypeRow />}
        {isRemote && (
          <>
            <TextRow
              name="baseUrl"
              label={t('settings.mcp.url')}
              placeholder={`http://localhost:3000/${type === 'sse' ? 'sse' : 'mcp'}`}
              required={t('settings.mcp.url_required')}
            />
            <LinesRow
              name="headers"
              label={t('settings.mcp.headers')}
              help={t('settings.mcp.headersHelp')}
              placeholder="Authorization=Bearer …"
              separator={HEADER_SEPARATOR}
            />
          </>
        )}
        {type === 'stdio' && !isPackage && (
          <>
            <TextRow
              name="command"
              label={t('settings.mcp.command')}
              placeholder="npx"
              required={t('settings.mcp.command_required')}
              onEdit={(command) => {
                // A place for packages of one kind has none of the other.
                if (registryForCommand(command) !== registryForCommand(getValues('command')))
                  setValue('registryUrl', '', { shouldDirty: true })
              }}
              onWritten={() => {
                const whole = splitCommand(getValues('command'))
                if (!whole) return
                setValue('command', whole.command, { shouldDirty: true })
                const lines = [whole.args, getValues('args')].filter(Boolean)
                setValue('args', lines.join('\n'), { shouldDirty: true })
              }}
            />
            {args}
            <RegistryRow />
          </>
        )}
        {isOwn && (server.name === BuiltinMcpServerNames.filesystem ? <FolderRow /> : args)}
        {!isRemote && env}
      </SettingGroup>
      <MoreFields />
    </>
  )
}

/** The server has no other argument. */
function FolderRow() {
  const { t } = useTranslation()
  const { setValue } = useFormContext<McpServerFormValues>()
  const choose = async () => {
    try {
      const folder = await window.api.file.selectFolder()
      if (folder) setValue('args', folder, { shouldDirty: true })
    } catch (error) {
      tellFailure(error)
    }
  }
  return (
    <FormField<McpServerFormValues, 'args'>
      name="args"
      render={({ field }) => (
        <SettingRow label={t('settings.mcp.folder')} help={t('settings.mcp.folderHelp')}>
          {(ids) => (
            <span className={`flex gap-2 ${controlClassName}`}>
              <Input {...ids} {...field} spellCheck={false} className="h-8 min-w-0 flex-1 text-sm" />
              <Button type="button" variant="outline" size="sm" onClick={() => void choose()}>
                {t('common.select')}
              </Button>
            </span>
          )}
        </SettingRow>
      )}
    />
  )
}

function TypeRow() {
  const { t } = useTranslation()
  return (
    <FormField<McpServerFormValues, 'serverType'>
      name="serverType"
      render={({ field }) => (
        <SettingChoice
          label={t('settings.mcp.type.label')}
          fieldClassName={controlClassName}
          value={field.value}
          options={TYPES.map((type) => ({ value: type, label: t(typeLabelKeys[type]) }))}
          onChange={field.onChange}
        />
      )}
    />
  )
}

const CUSTOM = 'custom'
const DEFAULT = 'default'

/** Only for commands that install what they run. */
function RegistryRow() {
  const { t } = useTranslation()
  const command = useWatch<McpServerFormValues, 'command'>({ name: 'command' })
  const url = useWatch<McpServerFormValues, 'registryUrl'>({ name: 'registryUrl' })
  const { setValue } = useFormContext<McpServerFormValues>()
  const registries = registryForCommand(command)
  if (!registries) return null
  const choose = (value: string) =>
    setValue('registryUrl', value === DEFAULT ? '' : value === CUSTOM ? 'https://' : value, {
      shouldDirty: true,
    })
  const known = registries.some((registry) => registry.url === url)
  return (
    <>
      <SettingChoice
        label={t('settings.mcp.registry')}
        fieldClassName={controlClassName}
        value={url === '' ? DEFAULT : known ? url : CUSTOM}
        options={[
          { value: DEFAULT, label: t('settings.mcp.registry_default') },
          ...registries.map((registry) => ({ value: registry.url, label: registry.name })),
          { value: CUSTOM, label: t('settings.mcp.registry_custom') },
        ]}
        onChange={choose}
      />
      {url !== '' && !known && <TextRow name="registryUrl" label={t('settings.mcp.registry_url')} />}
    </>
  )
}

function MoreFields() {
  const { t } = useTranslation()
  return (
    <Accordion type="single" collapsible>
      <AccordionItem value="more">
        <AccordionTrigger>{t('common.advanced_settings')}</AccordionTrigger>
        <AccordionContent>
          <SettingGroup>
            <FormField<McpServerFormValues, 'longRunning'>
              name="longRunning"
              render={({ field }) => (
                <SettingToggle
                  label={t('settings.mcp.longRunning')}
                  help={t('settings.mcp.longRunningTooltip')}
                  isOn={field.value}
                  onChange={field.onChange}
                />
              )}
            />
            <FormField<McpServerFormValues, 'timeout'>
              name="timeout"
              render={({ field }) => (
                <SettingRow label={t('settings.mcp.timeout')} help={t('settings.mcp.timeoutTooltip')}>
                  {(ids) => (
                    <span className="flex items-center gap-2 text-sm text-muted-foreground">
                      <Input
                        {...ids}
                        type="number"
                        min={1}
                        placeholder="60"
                        value={field.value ?? ''}
                        className="h-8 w-24 text-sm"
                        onBlur={field.onBlur}
                        onChange={({ target }) =>
                          field.onChange(target.value === '' ? undefined : Math.max(1, target.valueAsNumber))
                        }
                      />
                      s
                    </span>
                  )}
                </SettingRow>
              )}
            />
            <TextRow name="provider" label={t('settings.mcp.provider')} />
            <TextRow name="providerUrl" label={t('settings.mcp.provider_url')} />
            <TextRow name="logoUrl" label={t('settings.mcp.logo_url')} />
            <TextRow name="tags" label={t('settings.mcp.tags')} help={t('settings.mcp.tagsHelp')} />
          </SettingGroup>
        </AccordionContent>
      </AccordionItem>
    </Accordion>
  )
}
