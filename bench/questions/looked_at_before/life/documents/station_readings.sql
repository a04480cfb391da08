-- Otterbrook: readings of the pumping stations
CREATE TABLE station (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    fitted_on DATE
);

CREATE TABLE reading (
    station_id INTEGER REFERENCES station(id),
    taken_at TIMESTAMP NOT NULL,
    level_cm REAL,
    flow_ls REAL,
    motor_amps REAL
);

-- raw readings are thrown away after 400 days, daily averages stay for good
DELETE FROM reading WHERE taken_at < CURRENT_DATE - 400;

-- stations that have been silent for an hour
SELECT s.name, MAX(r.taken_at) AS last_seen
FROM station s LEFT JOIN reading r ON r.station_id = s.id
GROUP BY s.name
HAVING MAX(r.taken_at) < CURRENT_TIMESTAMP - INTERVAL '1 hour';
