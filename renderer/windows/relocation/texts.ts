export const packs = import.meta.glob<object>('./locales/*.json', { eager: true, import: 'default' })
