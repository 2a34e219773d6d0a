export * from './pictureLanguages'
export * from './processors'
