import { useTranslation } from 'react-i18next'

import { formatFileSize } from '@renderer/i18n/formats'

interface CountProps {
  unit: 'file' | 'item' | 'line' | 'plan' | 'result'
  count: number
}

export const Count = ({ unit, count }: CountProps) =>
  useTranslation().t(`message.tools.units.${unit}`, { count })

export const FileSize = ({ text }: { text: string }) => formatFileSize(new Blob([text]).size)
