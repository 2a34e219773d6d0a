import type { Seeder } from './SeedRunner'

/**
 * Every seeder, in the order in which they run: one that points at the rows of another comes after it.
 */
export const seeders: readonly Seeder[] = []
