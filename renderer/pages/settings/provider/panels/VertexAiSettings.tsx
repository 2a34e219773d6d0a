import type { AuthConfig } from '@shared/data/provider'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Input, toast } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { useProviderAuthConfig } from '@renderer/hooks/providers'

import { keepTyped } from './keepTyped'
import { parseVertexAIServiceAccountJson, type VertexServiceAccount } from './vertexServiceAccount'
import { useSaveProvider } from './useSaveProvider'

interface Drafts {
  project: string
  location: string
  privateKey: string
  clientEmail: string
}

function toDrafts(config: AuthConfig | null | undefined): Drafts {
  const { project = '', location = '', credentials = {} } = config?.type === 'iam-gcp' ? config : {}
  return {
    project,
    location,
    privateKey: credentials['privateKey'] ?? credentials['private_key'] ?? '',
    clientEmail: credentials['clientEmail'] ?? credentials['client_email'] ?? '',
  }
}

const toAuthConfig = ({ project, location, privateKey, clientEmail }: Drafts): AuthConfig => ({
  type: 'iam-gcp',
  project,
  location,
  credentials: { privateKey, clientEmail },
})

/** Google's cloud wants a project, a place and a service account, whose file may be pasted whole. */
export function VertexAiSettings({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { save } = useSaveProvider(providerId)
  const { data: config } = useProviderAuthConfig(providerId)
  const [drafts, setDrafts] = useState({ config, ...toDrafts(config) })
  const [pasted, setPasted] = useState('')
  const [isInvalid, setIsInvalid] = useState(false)
  /** Saves may overlap: only one that ran alone may take the fields back. */
  const running = useRef(0)
  const isImporting = useRef(false)
  if (drafts.config !== config)
    setDrafts({ config, ...keepTyped(drafts, toDrafts(drafts.config), toDrafts(config)) })

  const store = async (what: string, next: Drafts, undone: Partial<Drafts> = toDrafts(config)) => {
    running.current += 1
    const isSaved = await save(what, { authConfig: toAuthConfig(next) })
    const wasAlone = running.current === 1
    running.current -= 1
    if (!isSaved && wasAlone) setDrafts((current) => ({ ...current, ...undone }))
    return isSaved
  }
  const commit = (name: keyof Drafts) => {
    const stored = toDrafts(config)
    const next = { ...drafts, [name]: name === 'privateKey' ? drafts[name] : drafts[name].trim() }
    if (next[name] === stored[name]) return
    if (name === 'location')
      void store('save Vertex AI auth config with location', next, { location: stored.location })
    else void store('save Vertex AI auth config', next)
  }
  const importAccount = async (account: VertexServiceAccount) => {
    const next = {
      ...drafts,
      project: account.projectId ?? drafts.project,
      privateKey: account.privateKey,
      clientEmail: account.clientEmail,
    }
    setDrafts(next)
    isImporting.current = true
    const isSaved = await store('save Vertex AI auth config from JSON import', next, {})
    isImporting.current = false
    setIsInvalid(!isSaved)
    if (!isSaved) return
    setPasted('')
    toast.success(t('settings.provider.vertex_ai.service_account.json_parse_success'))
  }
  const input = (name: keyof Drafts) => ({
    value: drafts[name],
    spellCheck: false,
    autoComplete: 'off',
    className: 'h-8 w-72 max-w-full text-sm',
    onChange: ({ target }: React.ChangeEvent<HTMLInputElement>) =>
      setDrafts({ ...drafts, [name]: target.value }),
    onBlur: () => commit(name),
  })

  return (
    <>
      <SettingRow label={t('settings.provider.vertex_ai.project')}>
        {(field) => <Input {...field} {...input('project')} />}
      </SettingRow>
      <SettingRow label={t('settings.provider.vertex_ai.location')}>
        {(field) => <Input {...field} {...input('location')} placeholder="us-central1" />}
      </SettingRow>
      <SettingRow
        label={t('settings.provider.vertex_ai.service_account.json')}
        help={t('settings.provider.vertex_ai.service_account.help')}
        error={isInvalid && t('settings.provider.vertex_ai.service_account.json_parse_error')}
      >
        {(field) => (
          <textarea
            {...field}
            value={pasted}
            aria-invalid={isInvalid}
            spellCheck={false}
            rows={1}
            placeholder="{ … }"
            className="h-8 w-72 max-w-full resize-none rounded-lg border border-input bg-field px-3 py-1.5 font-mono text-xs shadow-xs outline-none focus-visible:border-primary aria-invalid:border-destructive"
            onChange={({ target: { value } }) => {
              setPasted(value)
              setIsInvalid(false)
              const account = parseVertexAIServiceAccountJson(value)
              if (account) void importAccount(account)
            }}
            onBlur={() => {
              if (isImporting.current || !pasted.trim()) return
              const account = parseVertexAIServiceAccountJson(pasted)
              if (account) void importAccount(account)
              else setIsInvalid(true)
            }}
          />
        )}
      </SettingRow>
      <SettingRow label={t('settings.provider.vertex_ai.client_email')}>
        {(field) => <Input {...field} {...input('clientEmail')} />}
      </SettingRow>
      <SettingRow label={t('settings.provider.vertex_ai.private_key')}>
        {(field) => <Input {...field} {...input('privateKey')} type="password" />}
      </SettingRow>
    </>
  )
}
