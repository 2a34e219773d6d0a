import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable } from '../../core/lifecycle'
import { awaitedImageJobs, IMAGE_GENERATION_JOB, imageGenerationJobHandler } from './imageGenerationJob'

/** Goes on with the pictures that an earlier run of the program has ordered. `AiService.generateImage` orders them. */
@Injectable('ImageGenerationService')
@DependsOn(['JobManager', 'FileManager'])
export class ImageGenerationService extends BaseService {
  protected override onInit(): void {
    awaitedImageJobs.clear()
    application.get('JobManager').registerHandler(IMAGE_GENERATION_JOB, imageGenerationJobHandler)
  }
}
