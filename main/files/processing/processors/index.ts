import type { FileProcessorFeature, FileProcessorId } from '@shared/data/preference'

import { isLinux } from '../../../core/platform'
import { getCapability, resolveFileProcessor } from '../processorConfig'
import type { Processor } from '../types'
import { doc2xDocument } from './doc2x'
import { isLocalPaddleAvailable, localPaddleImage } from './localPaddle'
import { mineruDocument, openMineruDocument } from './mineru'
import { mistralDocument, mistralImage } from './mistral'
import { isOvocrAvailable, ovocrImage } from './ovocr'
import { paddleDocument, paddleImage } from './paddle'
import { systemImage } from './system'
import { tesseractImage } from './tesseract'

const always = () => true

/** Who can read documents and pictures. Their settings stand in `@shared/data/fileProcessing`. */
export const processorRegistry: Record<FileProcessorId, Processor> = {
  tesseract: { isAvailable: always, capabilities: { image_to_text: tesseractImage } },
  system: { isAvailable: () => !isLinux, capabilities: { image_to_text: systemImage } },
  paddleocr: {
    isAvailable: always,
    capabilities: { document_to_markdown: paddleDocument, image_to_text: paddleImage },
  },
  'local-paddleocr': {
    isAvailable: isLocalPaddleAvailable,
    capabilities: { image_to_text: localPaddleImage },
  },
  ovocr: { isAvailable: isOvocrAvailable, capabilities: { image_to_text: ovocrImage } },
  mineru: { isAvailable: always, capabilities: { document_to_markdown: mineruDocument } },
  doc2x: { isAvailable: always, capabilities: { document_to_markdown: doc2xDocument } },
  mistral: {
    isAvailable: always,
    capabilities: { document_to_markdown: mistralDocument, image_to_text: mistralImage },
  },
  'open-mineru': { isAvailable: always, capabilities: { document_to_markdown: openMineruDocument } },
}

/** The processor that is asked for, or the one that was chosen; throws when it can't do it here. */
export async function resolveUsableProcessor(feature: FileProcessorFeature, requestedId?: FileProcessorId) {
  const config = resolveFileProcessor(feature, requestedId)
  getCapability(config, feature)
  const { isAvailable, capabilities } = processorRegistry[config.id]
  const handler = capabilities[feature]
  if (!handler || !(await isAvailable())) {
    throw new Error(`File processor ${config.id} is not available on this platform`)
  }
  return { config, handler }
}
