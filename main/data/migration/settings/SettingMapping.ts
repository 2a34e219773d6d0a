/** A setting that is copied as it is. */
export interface SettingMapping {
  /** With full stops between the members of nested records. */
  originalKey: string
  targetKey: string
}
