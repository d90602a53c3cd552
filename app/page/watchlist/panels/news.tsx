import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { RealtimeNewsPanel } from '../../ai-panels';
import { useStore } from '../../foundation/store';
import { useDesk } from '../desk/desk';
import {
  changeNewsPublisher,
  connectNewsXLogin,
  fetchRealtimeNewsFeed,
  saveNewsSetup,
} from '../news/news-feed';

export function News() {
  const desk = useDesk();
  const navigate = useNavigate();
  const news = useStore(desk.news, (state) => state);
  const { selectedPublisherId } = news;
  useEffect(() => void fetchRealtimeNewsFeed(desk), [desk, selectedPublisherId]);
  return (
    <RealtimeNewsPanel
      {...news}
      onPublisherChange={(id) => changeNewsPublisher(desk, id)}
      onRefresh={() => void fetchRealtimeNewsFeed(desk, { runFetcher: true })}
      onSetupSave={(handles) => void saveNewsSetup(desk, handles)}
      onSetupConnect={(handles) => void connectNewsXLogin(desk, handles)}
      onOpenSettings={() => void navigate('/settings#news')}
    />
  );
}
