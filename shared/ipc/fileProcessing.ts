import { z } from 'zod'

import { FileHandleSchema } from '../data/file'
import { FILE_PROCESSOR_IDS, FILE_PROCESSOR_FEATURES } from '../data/preference/preferenceTypes'
import { defineRoute, nothing } from './define'

const processorId = z.enum(FILE_PROCESSOR_IDS)

export const fileProcessingRoutes = {
  /** Ids of the processors that can be used on this computer. */
  'file_processing.list_available_processors': defineRoute({
    input: nothing,
    output: z.object({ processorIds: z.array(processorId) }),
  }),
  /**
   * Starts a job that reads the text in an image (OCR). Its state is in the shared cache under "jobs.state." and the
   * id; `output.artifact.text` has the text in the end.
   */
  'file_processing.start_job': defineRoute({
    input: z.strictObject({
      feature: z.enum(FILE_PROCESSOR_FEATURES).extract(['image_to_text']),
      file: FileHandleSchema,
      processorId: processorId.optional(),
    }),
    output: z.looseObject({ id: z.string(), status: z.string() }),
  }),
}
