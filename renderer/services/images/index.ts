export { blobToDataUrl, decodeDataUrlBytes, getImageBlobFromSource } from './blobs'
export { captureScrollable, inlineLocalImageSources } from './capture'
export {
  checkEntityImageSize,
  convertImageToPng,
  ENTITY_IMAGE_DIMENSION,
  prepareEntityImageBytes,
} from './convert'
export {
  imageInputToPreviewUrl,
  makeSvgSizeAdaptive,
  svgToCanvas,
  svgToPngBlob,
  svgToSvgBlob,
  toStandaloneSvg,
} from './svg'
