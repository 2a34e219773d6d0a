/** What the previous generation called its things: for taking them over, and for clearing them away afterwards. */

/** In its agents database; each of them may be absent. */
export const LEGACY_AGENTS_TABLES = [
  'agents',
  'sessions',
  'skills',
  'agent_skills',
  'scheduled_tasks',
  'task_run_logs',
  'channels',
  'channel_task_subscriptions',
  'session_messages',
] as const
