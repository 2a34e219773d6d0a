-- These columns are sealed now; a value that isn't yet stands as JSON.
UPDATE mcp_server SET base_url = json_quote(base_url) WHERE base_url IS NOT NULL;
