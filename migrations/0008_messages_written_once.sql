-- They are made anew after the migrations, see main/data/db/fullText.ts.
DROP TRIGGER IF EXISTS message_fts_insert;
--> statement-breakpoint
DROP TRIGGER IF EXISTS message_data_update;
--> statement-breakpoint
DROP TRIGGER IF EXISTS agent_session_message_fts_insert;
--> statement-breakpoint
DROP TRIGGER IF EXISTS agent_session_message_data_update;
