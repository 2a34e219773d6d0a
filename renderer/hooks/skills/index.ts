export { useSkillInstall } from './useSkillInstall'
export { useReconcileSkillsOnOpen, useSkills } from './useSkills'
export { useSkillSearch } from './useSkillSearch'
export { useSystemSkills } from './useSystemSkills'
