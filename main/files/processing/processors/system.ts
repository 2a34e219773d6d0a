import { execFile } from 'node:child_process'
import path from 'node:path'
import { promisify } from 'node:util'

import { powerShellProgram } from '@runtime/desktop/windowsProgram'

import { FILE_TYPE } from '@shared/data/file'
import { z } from 'zod'

import { loggerService } from '../../../core/logger'
import { isLinux, isWin } from '../../../core/platform'
import type { CapabilityHandler } from '../types'

const logger = loggerService.withContext('SystemOcr')

const run = promisify(execFile)

const SystemOcrOptionsSchema = z.object({ langs: z.array(z.string()).optional() })

/** What macOS and Windows can do by themselves. */
export const systemImage: CapabilityHandler = {
  mode: 'background',
  prepare(file, { id, options = {} }, signal) {
    signal?.throwIfAborted()
    if (isLinux) throw new Error('System OCR is not supported on Linux')
    if (file.type !== FILE_TYPE.IMAGE) throw new Error('System OCR only supports image files')
    const { data, error } = SystemOcrOptionsSchema.safeParse(options)
    if (error) logger.warn('Invalid system OCR options; falling back to platform defaults', { id })
    const langs = data?.langs?.filter(Boolean) ?? []
    return {
      mode: 'background',
      async execute({ signal: runSignal }) {
        logger.debug('Running system OCR for image_to_text', { path: file.path, langs })
        const [program, args] = isWin ? onWindows(path.normalize(file.path), langs) : onMac(file.path)
        const { stdout } = await run(program, args, {
          signal: runSignal,
          windowsHide: true,
          maxBuffer: 64 * 1024 ** 2,
        })
        return { kind: 'text', text: stdout.trim() }
      },
    }
  },
}

const MAC_SCRIPT = `
ObjC.import('Foundation'); ObjC.import('Vision')
function run([file]) {
  const options = $.NSDictionary.dictionary
  const handler = $.VNImageRequestHandler.alloc.initWithURLOptions($.NSURL.fileURLWithPath(file), options)
  const request = $.VNRecognizeTextRequest.alloc.init
  request.recognitionLevel = 0
  request.usesLanguageCorrection = true
  const error = Ref()
  if (!handler.performRequestsError($.NSArray.arrayWithObject(request), error)) {
    throw new Error(ObjC.unwrap(error[0].localizedDescription))
  }
  const lines = []
  for (let at = 0; at < request.results.count; at += 1) {
    const found = request.results.objectAtIndex(at).topCandidates(1)
    if (found.count > 0) lines.push(ObjC.unwrap(found.objectAtIndex(0).string))
  }
  return lines.join('\\n')
}`

const onMac = (file: string) => ['osascript', ['-l', 'JavaScript', '-e', MAC_SCRIPT, file]] as const

/** The file and the languages come as data, never as a part of the script. */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Runtime.WindowsRuntime
$order = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('ORDER')) | ConvertFrom-Json
[void][Windows.Storage.StorageFile, Windows.Storage, ContentType = WindowsRuntime]
[void][Windows.Graphics.Imaging.BitmapDecoder, Windows.Graphics.Imaging, ContentType = WindowsRuntime]
[void][Windows.Media.Ocr.OcrEngine, Windows.Foundation, ContentType = WindowsRuntime]
[void][Windows.Globalization.Language, Windows.Globalization, ContentType = WindowsRuntime]
$asTask = [WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
  $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
  $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation\`1'
} | Select-Object -First 1
function Await($operation, $type) {
  $task = $asTask.MakeGenericMethod($type).Invoke($null, @($operation))
  $task.Wait()
  $task.Result
}
$file = Await ([Windows.Storage.StorageFile]::GetFileFromPathAsync($order.file)) ([Windows.Storage.StorageFile])
$stream = Await ($file.OpenAsync([Windows.Storage.FileAccessMode]::Read)) ([Windows.Storage.Streams.IRandomAccessStream])
$decoder = Await ([Windows.Graphics.Imaging.BitmapDecoder]::CreateAsync($stream)) ([Windows.Graphics.Imaging.BitmapDecoder])
$bitmap = Await ($decoder.GetSoftwareBitmapAsync()) ([Windows.Graphics.Imaging.SoftwareBitmap])
$engine = $null
foreach ($lang in $order.langs) {
  if (-not $engine) { $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromLanguage([Windows.Globalization.Language]::new($lang)) }
}
if (-not $engine) { $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromUserProfileLanguages() }
if (-not $engine) { throw 'Windows has no text recognition for the languages of this computer' }
$result = Await ($engine.RecognizeAsync($bitmap)) ([Windows.Media.Ocr.OcrResult])
($result.Lines | ForEach-Object { $_.Text }) -join [Environment]::NewLine`

function onWindows(file: string, langs: readonly string[]) {
  const order = Buffer.from(JSON.stringify({ file, langs })).toString('base64')
  const script = Buffer.from(WINDOWS_SCRIPT.replace('ORDER', order), 'utf16le').toString('base64')
  return [powerShellProgram(), ['-NoProfile', '-NonInteractive', '-EncodedCommand', script]] as const
}
