import { useState } from 'react'

import { CustomTag, HighlightText, SkeletonSpan } from '@renderer/components/kit'
import { MODEL_DISPLAY_TAGS, ModelTag } from '@renderer/components/model-picker'

import { Example, type GallerySection } from '../section'

function Examples() {
  const [topics, setTopics] = useState(['Travel', 'Cooking', 'Work'])
  return (
    <>
      <Example title="What a model can do">
        {MODEL_DISPLAY_TAGS.map((tag) => (
          <ModelTag key={tag} tag={tag} />
        ))}
      </Example>
      <Example title="With their words">
        {MODEL_DISPLAY_TAGS.map((tag) => (
          <ModelTag key={tag} tag={tag} showLabel showTooltip={false} />
        ))}
      </Example>
      <Example title="Tags of any kind">
        {topics.map((topic) => (
          <CustomTag
            key={topic}
            color="#7C3AED"
            closable
            onClose={() => setTopics(topics.filter((other) => other !== topic))}
          >
            {topic}
          </CustomTag>
        ))}
        <CustomTag color="#1677ff" tooltip="Shows its models only" onClick={() => {}}>
          Can be pressed
        </CustomTag>
        <CustomTag color="#1677ff" inactive>
          Switched off
        </CustomTag>
      </Example>
      <Example title="Found words" className="text-sm">
        <HighlightText text="The coast at Cascais is flat, and the Coast Path is shaded." keyword="coast" />
      </Example>
      <Example title="A word still to come" className="text-sm">
        <p>
          Reading <SkeletonSpan width="120px" /> in the folder
        </p>
      </Example>
    </>
  )
}

export default { title: 'Tags and marks', group: 'Content', Examples } satisfies GallerySection
