import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const names = ['All', 'Reasoning', 'Vision', 'Free']

function Examples() {
  return (
    <>
      {(['default', 'line', 'underline', 'workflow'] as const).map((variant) => (
        <Example key={variant} title={`Tabs: ${variant}`}>
          <Tabs variant={variant} defaultValue="Reasoning">
            <TabsList aria-label={variant}>
              {names.map((name) => (
                <TabsTrigger key={name} value={name} disabled={name === 'Free'}>
                  {name}
                </TabsTrigger>
              ))}
            </TabsList>
            {names.map((name) => (
              <TabsContent key={name} value={name} className="text-sm text-muted-foreground">
                Models of the kind “{name}”.
              </TabsContent>
            ))}
          </Tabs>
        </Example>
      ))}
      <Example title="Vertical" className="gap-10 items-start">
        {(['default', 'line'] as const).map((variant) => (
          <Tabs key={variant} variant={variant} orientation="vertical" defaultValue="Vision" className="w-72">
            <TabsList aria-label={`Vertical ${variant}`}>
              {names.map((name) => (
                <TabsTrigger key={name} value={name}>
                  {name}
                </TabsTrigger>
              ))}
            </TabsList>
            {names.map((name) => (
              <TabsContent key={name} value={name} className="p-2 text-sm text-muted-foreground">
                {name}
              </TabsContent>
            ))}
          </Tabs>
        ))}
      </Example>
      <Example title="Accordion">
        <Accordion type="single" collapsible defaultValue="limits" className="w-96">
          <AccordionItem value="limits">
            <AccordionTrigger>Limits</AccordionTrigger>
            <AccordionContent>At most 20 steps, then the assistant asks whether to go on.</AccordionContent>
          </AccordionItem>
          <AccordionItem value="advanced">
            <AccordionTrigger>Advanced settings</AccordionTrigger>
            <AccordionContent>Proxy, headers and time limits.</AccordionContent>
          </AccordionItem>
          <AccordionItem value="disabled" disabled>
            <AccordionTrigger>Disabled</AccordionTrigger>
          </AccordionItem>
        </Accordion>
      </Example>
    </>
  )
}

export default { title: 'Tabs and accordions', group: 'Layout', Examples } satisfies GallerySection
