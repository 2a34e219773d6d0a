import { useTranslation } from 'react-i18next'

import { popup } from './popup'

/** Asks whether what was typed may go. */
export function useDropQuestion(): () => Promise<boolean> {
  const { t } = useTranslation()
  return () =>
    popup.confirm({
      title: t('common.unsaved.title'),
      okText: t('common.unsaved.drop'),
      cancelText: t('common.unsaved.keep'),
      okButtonProps: { danger: true },
    })
}
