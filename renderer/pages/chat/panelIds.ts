export const BRANCH_PANEL_ID = 'branch'
export const TRACE_PANEL_ID = 'trace'
