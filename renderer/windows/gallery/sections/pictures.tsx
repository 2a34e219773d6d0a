import { useState } from 'react'

import {
  Avatar,
  AvatarFallback,
  AvatarImage,
  Button,
  EmojiAvatar,
  EmojiIcon,
  EmojiPicker,
  ImageViewer,
  LogoAvatar,
  ModelAvatar,
  Popover,
  PopoverContent,
  PopoverTrigger,
  ProviderAvatarPrimitive,
  UiDataSlot,
} from '@renderer/components/kit'

import { Example, type GallerySection } from '../section'

const picture = (from: string, to: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 480 300"><linearGradient id="a" x2="1" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient><path fill="url(#a)" d="M0 0h480v300H0z"/><circle cx="360" cy="90" r="40" fill="#fff" opacity=".8"/><path d="m0 300 150-140 90 80 80-60 160 120z" fill="#0f2b3d" opacity=".5"/></svg>`,
  )}`
const images = [picture('#7dd3fc', '#f0abfc'), picture('#fdba74', '#f43f5e'), picture('#a7f3d0', '#38bdf8')]
const items = images.map((src, index) => ({ id: `${index}:${src}`, src }))

function Examples() {
  const [emoji, setEmoji] = useState('🦊')
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <Example title="Avatars">
        {(['sm', 'default', 'lg'] as const).map((size) => (
          <Avatar key={size} size={size}>
            <AvatarFallback>VO</AvatarFallback>
          </Avatar>
        ))}
        <Avatar size="lg">
          <AvatarImage src={images[0]} alt="" />
          <AvatarFallback>A</AvatarFallback>
        </Avatar>
        <ProviderAvatarPrimitive providerId="mine" providerName="My server" />
        <ProviderAvatarPrimitive providerId="other" providerName="Lab" />
        <ProviderAvatarPrimitive providerId="nameless" />
        <ProviderAvatarPrimitive providerId="zentriin" />
        <ProviderAvatarPrimitive providerId="openai" providerName="OpenAI" logo="icon:openai" />
        <ModelAvatar model={{ id: 'x::claude-sonnet-4', name: 'Claude' }} size={32} />
        <ModelAvatar model={{ id: 'x::unheard-of', name: 'Unheard of' }} size={32} />
        <LogoAvatar logo={images[1]} />
        <LogoAvatar logo={images[2]} shape="circle" />
      </Example>
      <Example title="Emoji">
        <EmojiAvatar size={40}>{emoji}</EmojiAvatar>
        <EmojiIcon emoji={emoji} />
        <EmojiIcon emoji="" />
        <div className="size-12">
          <EmojiIcon emoji="🌿" fluid fontSize={24} />
        </div>
        <Popover open={isOpen} onOpenChange={setIsOpen}>
          <PopoverTrigger asChild>
            <UiDataSlot>
              <Button variant="outline" data-shot="emoji">
                Choose an emoji
              </Button>
            </UiDataSlot>
          </PopoverTrigger>
          <PopoverContent aria-label="Emoji" align="start" className="w-auto p-0">
            <EmojiPicker
              onEmojiClick={(chosen) => {
                setEmoji(chosen)
                setIsOpen(false)
              }}
            />
          </PopoverContent>
        </Popover>
      </Example>
      <Example title="Images" note="A press opens the full size; arrow keys step, the wheel zooms.">
        {images.map((src, index) => (
          <ImageViewer
            key={src}
            src={src}
            alt={`Landscape ${index + 1}`}
            preview={{ items }}
            className="h-24 rounded-lg"
            {...(index === 0 && { 'data-shot': 'image' })}
          />
        ))}
      </Example>
    </>
  )
}

export default { title: 'Avatars, emoji and images', group: 'Content', Examples } satisfies GallerySection
