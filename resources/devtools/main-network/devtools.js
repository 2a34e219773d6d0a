chrome.devtools.panels.create('Main Network', '', 'panel.html')
