/**
 * Every path of the data API with what it takes and answers, gathered from the tables of the domains. A
 * domain adds its table here and its handlers in main/data/api/handlers/index.ts.
 */
export interface DataApi {}

export type DataApiPath = keyof DataApi & string
