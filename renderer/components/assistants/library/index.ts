export { type CatalogKind, ResourceCatalogView } from './ResourceCatalogView'
