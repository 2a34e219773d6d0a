-- This column is sealed now; a value that isn't yet stands as JSON.
UPDATE mcp_server SET registry_url = json_quote(registry_url) WHERE registry_url IS NOT NULL;
