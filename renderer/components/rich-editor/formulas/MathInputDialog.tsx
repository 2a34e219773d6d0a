import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { TextareaInput } from '../../kit'
import { AskBox } from '../views/AskBox'
import { useRequest } from '../views/useRequest'
import type { MathDialogRequest } from './requests'

/** The formula in the text follows each letter. */
export function MathInputDialog() {
  const [request, close] = useRequest<MathDialogRequest>('openMathDialog')
  // Another formula that is pressed is another question, which the end of the first one must not take away.
  return (
    request && <MathInput key={`${request.position?.x} ${request.position?.y}`} {...{ request, close }} />
  )
}

function MathInput({ request, close }: { request: MathDialogRequest; close: () => void }) {
  const { t } = useTranslation()
  const { defaultValue, position, onSubmit, onFormulaChange, onLeave } = request
  const [formula, setFormula] = useState(defaultValue)
  const submit = () => {
    close()
    onSubmit(formula)
  }
  const cancel = () => {
    close()
    if (defaultValue && formula !== defaultValue) onFormulaChange(defaultValue)
    onSubmit(defaultValue)
  }
  const leave = () => {
    close()
    onLeave()
  }
  return (
    <AskBox position={position} label={t('richEditor.math.title')} onEscape={cancel} onLeave={leave}>
      <TextareaInput
        autoFocus
        aria-label={t('richEditor.math.title')}
        placeholder="E = mc^2"
        className="font-mono"
        spellCheck={false}
        value={formula}
        onValueChange={(next) => {
          setFormula(next)
          onFormulaChange(next)
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          submit()
        }}
      />
      <p className="mt-1.5 px-1 text-xs text-muted-foreground">{t('richEditor.math.hint')}</p>
    </AskBox>
  )
}
