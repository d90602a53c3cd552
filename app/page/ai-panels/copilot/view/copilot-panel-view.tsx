import { ImageUp, Maximize2, Sparkles, X } from 'lucide-react';
import {
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type DragEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import { useI18n } from '../../../foundation/i18n';
import { useStore } from '../../../foundation/store';
import { IconButton, openModal } from '../../../foundation/ui';
import { headerModelLabel } from '../agent/agent-choice';
import { attachImage, copilotImageAccept, findImage } from '../state/attach-image';
import { useChat, useCopilot, useSymbolScope } from '../state/copilot';
import { Composer } from './composer';
import { HistoryButton } from './history';
import { MessageList } from './message-list';
import { PanelInputsContext } from './panel-inputs';

function Header() {
  const { t } = useI18n();
  const { chat, agent } = useCopilot();
  const scope = useSymbolScope();
  const modelLabel = useStore(agent, headerModelLabel);
  const fullScreen = useChat((state) => state.fullScreen);
  const action = fullScreen ? 'close' : 'open';
  return (
    <header className="flex h-12 shrink-0 items-center border-b border-line ps-4 pe-2">
      <Sparkles size={16} className="me-2.5 shrink-0 text-violet" />
      <div className="min-w-0 flex-1">
        <h2 className="truncate font-semibold">{t('copilot.aiCopilot')}</h2>
        <p className="truncate text-xs text-muted">
          <bdi>{scope}</bdi> · {modelLabel}
        </p>
      </div>
      <HistoryButton />
      <IconButton
        label={t(`copilot.${action}FullScreenChat`)}
        onClick={() => chat.set({ fullScreen: !fullScreen })}
      >
        {fullScreen ? <X size={16} /> : <Maximize2 size={15} />}
      </IconButton>
    </header>
  );
}

/** Takes a dropped screenshot, in import mode only. */
function DropZone({ children }: { children: ReactNode }) {
  const { t } = useI18n();
  const copilot = useCopilot();
  const takesImages = useChat((state) => state.importMode && !state.activeAbort);
  const [isOver, setIsOver] = useState(false);
  const accepts = (event: DragEvent) => takesImages && event.dataTransfer.types.includes('Files');
  return (
    <div
      onDragOver={(event) => {
        if (!accepts(event)) return;
        event.preventDefault();
        setIsOver(true);
      }}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false);
      }}
      onDrop={(event) => {
        setIsOver(false);
        if (!accepts(event)) return;
        event.preventDefault();
        const { files } = event.dataTransfer;
        void attachImage(copilot, findImage(files) ?? files[0]);
      }}
      className="relative flex h-full flex-col"
    >
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-2 z-10 flex flex-col items-center justify-center gap-2 rounded-md border-2 border-dashed border-accent bg-page/85 font-medium text-accent">
          <ImageUp size={28} />
          {t('copilot.import.dropHere')}
        </div>
      )}
    </div>
  );
}

function FullScreenFrame({ onOpen, children }: { onOpen: () => void; children: ReactNode }) {
  const { t } = useI18n();
  const { chat } = useCopilot();

  useLayoutEffect(onOpen, [onOpen]);

  return (
    <dialog
      ref={openModal}
      closedby="any"
      aria-label={t('copilot.aiCopilot')}
      onClose={({ currentTarget }) => !currentTarget.open && chat.set({ fullScreen: false })}
      className="fixed inset-0 m-auto h-[85dvh] w-[min(1080px,100dvw-3rem)] overflow-clip rounded-lg border border-line-strong bg-card text-ink shadow-dialog backdrop:bg-bar/70 backdrop:backdrop-blur-[2px]"
    >
      {children}
    </dialog>
  );
}

/** The whole panel, inline or in full screen. */
export function CopilotPanelView({ field }: { field: RefObject<HTMLTextAreaElement | null> }) {
  const copilot = useCopilot();
  const fullScreen = useChat((state) => state.fullScreen);
  const fileChooser = useRef<HTMLInputElement>(null);
  const inputs = useMemo(
    () => ({
      chooseImage: () => fileChooser.current?.click(),
      focusComposer: () => field.current?.focus(),
    }),
    [field],
  );

  const panel = (
    <PanelInputsContext value={inputs}>
      <DropZone>
        <Header />
        <MessageList />
        <Composer fieldRef={field} />
        <input
          ref={fileChooser}
          type="file"
          hidden
          accept={copilotImageAccept}
          onChange={({ target }) => {
            void attachImage(copilot, target.files?.[0]);
            // So that the same file can be picked again.
            target.value = '';
          }}
        />
      </DropZone>
    </PanelInputsContext>
  );
  if (!fullScreen) return panel;
  return <FullScreenFrame onOpen={inputs.focusComposer}>{panel}</FullScreenFrame>;
}
