import { LineChart } from 'echarts/charts';
import { GridComponent, LegendComponent, TooltipComponent } from 'echarts/components';
import { init, use } from 'echarts/core';
import { CanvasRenderer } from 'echarts/renderers';
import { useEffect, useRef } from 'react';
import type { seriesOf } from '#resources/patient/overview/table';

use([LineChart, GridComponent, LegendComponent, TooltipComponent, CanvasRenderer]);

/** A line for each value, over the days. */
export function Chart({ days, lines }: ReturnType<typeof seriesOf>) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const chart = init(place.current);
    const names = lines.map(({ name }) => name);
    chart.setOption({
      animation: false,
      // Names come from laboratories: as text, never as markup.
      tooltip: { trigger: 'axis', renderMode: 'richText' },
      legend: { type: 'scroll', top: 10, data: names },
      grid: { left: 50, right: 20, top: 50, bottom: 30 },
      xAxis: { type: 'category', data: [...days] },
      yAxis: { type: 'value', scale: true },
      series: lines.map(({ name, data }) => ({ name, type: 'line', connectNulls: true, data: [...data] })),
    });
    const fit = () => chart.resize();
    window.addEventListener('resize', fit);
    return () => {
      window.removeEventListener('resize', fit);
      chart.dispose();
    };
  }, [days, lines]);
  return <div ref={place} className="chart" />;
}
