import { AGENT_PROMPT, PROMPT_POLISH_PROMPT } from '@shared/ai/prompts'
import { containsSupportedVariables, PROMPT_VARIABLES } from '@shared/ai/promptVariables'
import { EyeIcon, PencilIcon, SparklesIcon } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { copyText } from '@renderer/components/kit'
import { fetchGenerate } from '@renderer/services/generate/generate'
import { replacePromptVariables } from '@renderer/services/generate/promptVariables'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  Button,
  cn,
  Label,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Scrollbar,
  TextareaInput,
  typeInto,
} from '../../../kit'
import { Markdown } from '../../../message/markdown/MarkdownCore'
import { HelpIconButton } from './HelpIconButton'

const logger = loggerService.withContext('PromptField')

interface PromptFieldProps {
  value: string
  onChange: (prompt: string) => void
  /** What the assistant is called: a model writes the first prompt by it. */
  name: string
  modelName?: string | null
  /** Agents have instructions. */
  kind?: 'assistant' | 'agent'
  autoFocus?: boolean
  className?: string
}

/** The system prompt: written, looked at with its variables filled in, or left to a model. */
export function PromptField({
  value,
  onChange,
  name,
  modelName,
  kind = 'assistant',
  autoFocus,
  className,
}: PromptFieldProps) {
  const { t } = useTranslation()
  const texts = kind === 'agent' ? 'library.config.agent.field.instructions' : 'library.config.prompt'
  const id = useId()
  const field = useRef<HTMLTextAreaElement>(null)
  const [isPreviewed, setIsPreviewed] = useState(false)
  const Toggle = isPreviewed ? PencilIcon : EyeIcon
  return (
    <div className={cn('flex min-h-0 flex-col gap-2', className)}>
      <div className="flex items-center gap-1">
        <Label htmlFor={id}>{t(`${texts}.label`)}</Label>
        <PromptVariablesPopover />
        <span className="flex-1" />
        <PolishButton
          value={value}
          name={name}
          onChange={(prompt) => {
            flushSync(() => setIsPreviewed(false))
            if (!field.current || !typeInto(field.current, prompt)) onChange(prompt)
          }}
        />
        <Button
          type="button"
          variant="ghost"
          size="sm"
          aria-pressed={isPreviewed}
          disabled={!value}
          onClick={() => setIsPreviewed(!isPreviewed)}
        >
          <Toggle aria-hidden />
          {isPreviewed ? t('common.edit') : t('common.preview')}
        </Button>
      </div>
      {isPreviewed ? (
        <PromptPreview prompt={value} modelName={modelName} />
      ) : (
        <TextareaInput
          ref={field}
          id={id}
          autoFocus={autoFocus}
          value={value}
          placeholder={t(`${texts}.placeholder`)}
          className="max-h-none min-h-40 flex-1 resize-none"
          onValueChange={onChange}
        />
      )}
    </div>
  )
}

function PromptPreview({ prompt, modelName }: { prompt: string; modelName?: string | null }) {
  const processed = useFilledPrompt(prompt, modelName)
  return (
    <Scrollbar className="min-h-40 flex-1 rounded-lg border px-3">
      <div className="py-2">
        <Markdown id="prompt-preview">{processed}</Markdown>
      </div>
    </Scrollbar>
  )
}

function useFilledPrompt(prompt: string, modelName?: string | null): string {
  const [filled, setFilled] = useState({ prompt, text: prompt })
  useEffect(() => {
    if (!containsSupportedVariables(prompt)) return
    let isWanted = true
    replacePromptVariables(prompt, modelName ?? undefined).then(
      (text) => isWanted && setFilled({ prompt, text }),
      (error: unknown) => logger.warn('Failed to process prompt variables, falling back:', { error }),
    )
    return () => {
      isWanted = false
    }
  }, [prompt, modelName])
  return filled.prompt === prompt ? filled.text : prompt
}

interface PolishButtonProps {
  value: string
  name: string
  onChange: (prompt: string) => void
}

/** Has the default model write the prompt, or write it better. */
function PolishButton({ value, name, onChange }: PolishButtonProps) {
  const { t } = useTranslation()
  const [isBusy, setIsBusy] = useState(false)
  const source = value.trim() || name.trim()
  const polish = async () => {
    setIsBusy(true)
    try {
      const text = await fetchGenerate({
        prompt: value.trim() ? PROMPT_POLISH_PROMPT : AGENT_PROMPT,
        content: source,
        throwOnError: true,
      })
      if (text.trim()) onChange(text.trim())
    } catch (error) {
      tellFailure(error, 'chat.message.actions.failed')
    } finally {
      setIsBusy(false)
    }
  }
  return (
    <Button
      type="button"
      variant="ghost"
      size="sm"
      disabled={!source}
      loading={isBusy}
      onClick={() => void polish()}
    >
      <SparklesIcon aria-hidden />
      {value.trim() ? t('library.config.prompt.polish.improve') : t('library.config.prompt.polish.generate')}
    </Button>
  )
}

function PromptVariablesPopover() {
  const { t } = useTranslation()
  const title = t('library.config.prompt.variables_title')
  return (
    <Popover>
      <PopoverTrigger asChild>
        <HelpIconButton aria-label={title} />
      </PopoverTrigger>
      <PopoverContent aria-label={title} className="flex w-88 flex-col gap-2 p-4 text-sm">
        <h3 className="font-medium">{title}</h3>
        <p className="text-muted-foreground">{t('library.config.prompt.variables_description')}</p>
        <p className="text-muted-foreground">
          {t('library.config.prompt.variables_example', { variable: '{{date}}' })}
        </p>
        <ul className="grid grid-cols-[auto_1fr] items-center gap-x-3 gap-y-1">
          {PROMPT_VARIABLES.map((name) => {
            const variable = `{{${name}}}`
            return (
              <li key={name} className="contents">
                <button
                  type="button"
                  aria-label={t('library.config.prompt.copy_variable', { variable })}
                  className="w-fit rounded-md bg-muted px-1.5 py-0.5 font-mono text-xs hover:bg-accent"
                  onClick={() => void copyText(variable)}
                >
                  {variable}
                </button>
                <span className="text-muted-foreground">
                  {t(`library.config.prompt.variables.${name}` as 'library.config.prompt.variables.date')}
                </span>
              </li>
            )
          })}
        </ul>
      </PopoverContent>
    </Popover>
  )
}
