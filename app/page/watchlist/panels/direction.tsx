import { useEffect } from 'react';
import { AiDirectionPanel } from '../../ai-panels';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { useDesk } from '../desk/desk';
import {
  choosePredictionProvider,
  dropRequest,
  findShownPredictions,
  findShownRequest,
  requestDirectionPredictions,
} from '../direction/request-predictions';

export function Direction() {
  const { t, language } = useI18n();
  const desk = useDesk();
  const symbol = useStore(desk.list, (state) => state.selectedSymbol);
  const direction = useStore(desk.direction, (state) => state);
  const request = findShownRequest(direction, symbol);
  useEffect(
    () => (request.failure ? () => dropRequest(desk, request) : undefined),
    [desk, request],
  );
  if (!symbol) return null;
  return (
    <AiDirectionPanel
      {...direction}
      {...request}
      symbol={symbol}
      onProviderChange={(provider) => choosePredictionProvider(desk, provider)}
      onHorizonChange={(horizonMinutes) => desk.direction.set({ horizonMinutes })}
      onTargetPercentChange={(targetPercent) => desk.direction.set({ targetPercent })}
      predictions={findShownPredictions(direction, symbol, language)}
      onGenerate={() => void requestDirectionPredictions(desk, language, t)}
    />
  );
}
